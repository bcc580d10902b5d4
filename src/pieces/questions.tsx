import { AlertDialog } from "radix-ui";
import { useEffect, useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from "react";
import { create } from "zustand";
import { Icon } from "./Icon.tsx";
import { useClearStuckBodyPointerEventsOnUnmount } from "./useClearStuckBodyPointerEventsOnUnmount.ts";
import { useReturningFocus } from "./useReturningFocus.ts";

export interface Choice<Id extends string> {
    id: Id;
    /** The effect, with the object or the number: "Drop dbo.Order_old". */
    label: string;
    /** "next" for the most likely step, "danger" if something is destroyed. */
    kind?: "next" | "danger";
}

interface Asking {
    title: string;
    text?: ReactNode;
    /** The exact SQL that will run. */
    sql?: string;
    /** Shown instead of `sql` if there are several texts. */
    shown?: ReactNode;
    /** The button that changes nothing: "Keep it", "Stay". Escape chooses it. */
    stay: string;
    /** Closes the question if the code that asked it has given up. */
    signal?: AbortSignal;
    /**
     * The question comes from another program, which may ask at any moment and as often as it likes. So a click that was meant for
     * something else must never allow it, and neither must any click before the user has seen the full text.
     */
    isForeign?: boolean;
}

export interface Question<Id extends string> extends Asking {
    /** The button that changes nothing has the focus. */
    choices: Choice<Id>[];
}

export interface Field {
    name: string;
    label: string;
    /** The initial value. */
    value?: string;
    /** Shown in an empty field, and explains what that means. */
    placeholder?: string;
    isSecret?: boolean;
    /** For a text of several lines. */
    isLong?: boolean;
}

export interface Form extends Asking {
    /** The first field gets the focus. */
    fields: Field[];
    /** The label of the button that Enter presses. */
    next: string;
}

interface Asked extends Question<string> {
    /** Unique, since several questions may have the same text. */
    id: number;
    fields?: Field[];
    answer: (choice?: string, values?: ReadonlyMap<string, string>) => void;
}

let lastId = 0;
const useQuestions = create<{ asked: Asked[] }>(() => ({ asked: [] }));

function put<Answer>(
    question: Question<string> & { fields?: Field[] },
    read: (choice: string, values: ReadonlyMap<string, string>) => Answer,
): Promise<Answer | undefined> {
    return new Promise((resolve) => {
        const asked: Asked = {
            ...question,
            id: ++lastId,
            answer(choice, values = new Map()) {
                useQuestions.setState(({ asked: all }) => ({ asked: all.filter((other) => other !== asked) }));
                resolve(choice === undefined ? undefined : read(choice, values));
            },
        };
        question.signal?.addEventListener("abort", () => asked.answer(), { once: true });
        if (question.signal?.aborted) {
            resolve(undefined);
        } else {
            useQuestions.setState(({ asked: all }) => ({ asked: [...all, asked] }));
        }
    });
}

/**
 * Asks before something that can't be undone, or when the program can't know what the user wants. Returns undefined if the user cancels.
 */
export const ask = <Id extends string>(question: Question<Id>): Promise<Id | undefined> => put(question, (choice) => choice as Id);

/** Asks for a few values and returns them by the names of their fields. Returns undefined if the user cancels. */
export const askValues = ({ next, ...form }: Form): Promise<ReadonlyMap<string, string> | undefined> =>
    put({ ...form, choices: [{ id: "next", label: next, kind: "next" }] }, (_, values) => values);

function Fields({ fields }: { fields: Field[] }): ReactNode {
    return (
        <div className="form">
            {fields.map(({ name, label, value, placeholder, isSecret, isLong }) => (
                <label key={name} className="form-row">
                    <span className="form-label">{label}</span>
                    {isLong ? (
                        <textarea
                            className="field"
                            name={name}
                            rows={6}
                            defaultValue={value}
                            placeholder={placeholder}
                            spellCheck={false}
                        />
                    ) : (
                        <input
                            className="field"
                            name={name}
                            type={isSecret ? "password" : "text"}
                            defaultValue={value}
                            placeholder={placeholder}
                            autoComplete="off"
                            spellCheck={false}
                        />
                    )}
                </label>
            ))}
        </div>
    );
}

/**
 * How long a new question accepts no answer, in milliseconds. It may appear while the user is still typing or clicking elsewhere, or
 * double-clicking on the previous question.
 */
const firstLook = { own: 250, foreign: 500 };

function useConsent(isNeeded: boolean, hasFields: boolean, box: RefObject<HTMLElement | null>) {
    const [isReady, setReady] = useState(hasFields && !isNeeded);
    const [isWhole, setWhole] = useState(!isNeeded);
    /** A question may replace another one under a resting mouse. A click there was meant for the other one. */
    const hasMoved = useRef(!isNeeded);
    const look = (): void => {
        const { scrollTop = 0, clientHeight = 0, scrollHeight = 0 } = box.current ?? {};
        setWhole((was) => was || scrollTop + clientHeight > scrollHeight - 4);
    };
    useLayoutEffect(look, [box]);
    useEffect(() => {
        const begin = (): ReturnType<typeof setTimeout> => setTimeout(() => setReady(true), isNeeded ? firstLook.foreign : firstLook.own);
        let timer = begin();
        const move = ({ type }: Event): void => {
            hasMoved.current = true;
            if (isNeeded && type === "keydown") {
                // Someone who is still typing in the editor hasn't seen the question yet.
                clearTimeout(timer);
                timer = begin();
            }
        };
        window.addEventListener("pointermove", move);
        window.addEventListener("keydown", move);
        return () => {
            clearTimeout(timer);
            window.removeEventListener("pointermove", move);
            window.removeEventListener("keydown", move);
        };
    }, [isNeeded]);
    return { isReady, isWhole, hasMoved, look };
}

function AskedQuestion({ title, text, sql, shown, stay, choices, fields, isForeign = false, answer }: Asked): ReactNode {
    useClearStuckBodyPointerEventsOnUnmount();
    const returnFocus = useReturningFocus();
    const form = useRef<HTMLFormElement>(null);
    const box = useRef<HTMLDivElement & HTMLPreElement>(null);
    const { isReady, isWhole, hasMoved, look } = useConsent(isForeign, fields !== undefined, box);
    const choose = (choice: string): void =>
        answer(choice, new Map([...new FormData(form.current!)].map(([name, value]) => [name, String(value)])));
    return (
        <AlertDialog.Root open onOpenChange={(open) => open || answer()}>
            <AlertDialog.Portal>
                <AlertDialog.Overlay className="overlay" />
                <AlertDialog.Content
                    className="dialog"
                    onOpenAutoFocus={(event) => {
                        if (fields) {
                            event.preventDefault();
                            form.current!.querySelector<HTMLInputElement>("input, textarea")!.select();
                        }
                    }}
                    onCloseAutoFocus={returnFocus}
                    onKeyDownCapture={(event) => {
                        if (!isReady && (event.key === "Enter" || event.key === " ")) {
                            event.preventDefault();
                        }
                    }}
                >
                    <form
                        ref={form}
                        onSubmit={(event) => {
                            event.preventDefault();
                            if (fields) {
                                choose(choices[0]!.id);
                            }
                        }}
                    >
                        <AlertDialog.Title>{title}</AlertDialog.Title>
                        <AlertDialog.Description asChild>
                            <div>{text}</div>
                        </AlertDialog.Description>
                        {sql !== undefined && (
                            <pre ref={box} className="sql-box" onScroll={look}>
                                {sql}
                            </pre>
                        )}
                        {shown !== undefined && (
                            <div ref={box} className="shown-texts" onScroll={look}>
                                {shown}
                            </div>
                        )}
                        {!isWhole && (
                            <p className="warning">
                                <Icon name="warning" />
                                The text continues below. You can run it once you have scrolled to its end.
                            </p>
                        )}
                        {fields && <Fields fields={fields} />}
                        <footer>
                            <AlertDialog.Cancel type="button" className="plain-button">
                                {stay}
                            </AlertDialog.Cancel>
                            {choices.map(({ id, label, kind }) => (
                                <button
                                    key={id}
                                    // With several fields, Enter only works if there is a submit button.
                                    type={fields ? "submit" : "button"}
                                    className={kind ? `push-button ${kind === "danger" ? "danger" : ""}` : "plain-button"}
                                    disabled={kind !== undefined && !isWhole}
                                    aria-disabled={!isReady || undefined}
                                    // A click on the button that isn't ready must not move the focus, either.
                                    onMouseDown={(event) => isReady || event.preventDefault()}
                                    onClick={fields ? undefined : () => isReady && (kind === undefined || hasMoved.current) && choose(id)}
                                >
                                    {label}
                                </button>
                            ))}
                        </footer>
                    </form>
                </AlertDialog.Content>
            </AlertDialog.Portal>
        </AlertDialog.Root>
    );
}

/** Rendered once in the window. Questions appear one after the other. */
export function Questions(): ReactNode {
    const [first] = useQuestions(({ asked }) => asked);
    return first ? <AskedQuestion key={first.id} {...first} /> : null;
}
