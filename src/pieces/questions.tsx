import { AlertDialog } from "radix-ui";
import { useEffect, useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from "react";
import { create } from "zustand";
import { Icon } from "./Icon.tsx";
import { useClearStuckBodyPointerEventsOnUnmount } from "./useClearStuckBodyPointerEventsOnUnmount.ts";
import { useReturningFocus } from "./useReturningFocus.ts";

export interface Choice<Id extends string> {
    id: Id;
    /** Says what will happen, with the object or the number: "Drop dbo.Order_old". */
    label: string;
    /** "next" for the one likely step, "danger" for what destroys. */
    kind?: "next" | "danger";
}

interface Asking {
    title: string;
    text?: ReactNode;
    /** The very text that will run. */
    sql?: string;
    /** In place of it, for several texts. */
    shown?: ReactNode;
    /** The way out, which changes nothing: "Keep it", "Stay". Escape chooses it. */
    stay: string;
    /** Takes the question back, for one whose asker gave up. */
    signal?: AbortSignal;
    /**
     * Another program asks, at any moment and as often as it likes: no click that was meant for something else allows it, and nobody
     * does before all of the text has been in sight.
     */
    isForeign?: boolean;
}

export interface Question<Id extends string> extends Asking {
    /** The way out has the focus. */
    choices: Choice<Id>[];
}

export interface Field {
    name: string;
    label: string;
    /** What stands in it at first. */
    value?: string;
    /** What an empty one means. */
    placeholder?: string;
    isSecret?: boolean;
    /** For a text of several lines. */
    isLong?: boolean;
}

export interface Form extends Asking {
    /** The first one has the focus. */
    fields: Field[];
    /** What Enter does. */
    next: string;
}

interface Asked extends Question<string> {
    /** Each stands for itself, whatever others ask in the same words. */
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

/** Asks before something that can't be undone, or when the program can't know what is wanted. Answers nothing for the way out. */
export const ask = <Id extends string>(question: Question<Id>): Promise<Id | undefined> => put(question, (choice) => choice as Id);

/** Asks for a few values, by the names of their fields. Answers nothing for the way out. */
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

/** How long a new question takes no consent (ms): a double click on the one before would be one. */
const firstLook = 500;

function useConsent(isNeeded: boolean, box: RefObject<HTMLElement | null>) {
    const [isReady, setReady] = useState(!isNeeded);
    const [isWhole, setWhole] = useState(!isNeeded);
    /** A question may take the place of another one under a mouse that rests: a click there was for the other one. */
    const hasMoved = useRef(!isNeeded);
    const look = (): void => {
        const { scrollTop = 0, clientHeight = 0, scrollHeight = 0 } = box.current ?? {};
        setWhole((was) => was || scrollTop + clientHeight > scrollHeight - 4);
    };
    useLayoutEffect(look, [box]);
    useEffect(() => {
        const timer = setTimeout(() => setReady(true), firstLook);
        const move = (): void => {
            hasMoved.current = true;
        };
        window.addEventListener("pointermove", move);
        window.addEventListener("keydown", move);
        return () => {
            clearTimeout(timer);
            window.removeEventListener("pointermove", move);
            window.removeEventListener("keydown", move);
        };
    }, []);
    return { isReady, isWhole, hasMoved, look };
}

function AskedQuestion({ title, text, sql, shown, stay, choices, fields, isForeign = false, answer }: Asked): ReactNode {
    useClearStuckBodyPointerEventsOnUnmount();
    const returnFocus = useReturningFocus();
    const form = useRef<HTMLFormElement>(null);
    const box = useRef<HTMLDivElement & HTMLPreElement>(null);
    const { isReady, isWhole, hasMoved, look } = useConsent(isForeign, box);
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
                                    // With several fields Enter needs a button that submits them.
                                    type={fields ? "submit" : "button"}
                                    className={kind ? `push-button ${kind === "danger" ? "danger" : ""}` : "plain-button"}
                                    disabled={kind !== undefined && !isWhole}
                                    aria-disabled={(kind !== undefined && !isReady) || undefined}
                                    // Nor does it take the focus from the way out.
                                    onMouseDown={(event) => isReady || event.preventDefault()}
                                    onClick={fields ? undefined : () => (kind === undefined || (isReady && hasMoved.current)) && choose(id)}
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

/** Stands once in the window. Questions come one after the other. */
export function Questions(): ReactNode {
    const [first] = useQuestions(({ asked }) => asked);
    return first ? <AskedQuestion key={first.id} {...first} /> : null;
}
