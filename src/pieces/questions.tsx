import { AlertDialog } from "radix-ui";
import { useRef, type ReactNode } from "react";
import { create } from "zustand";
import { useClearStuckBodyPointerEventsOnUnmount } from "./useClearStuckBodyPointerEventsOnUnmount.ts";

export interface Choice<Id extends string> {
    id: Id;
    /** Says what will happen, with the object or the number: "Drop dbo.Order_old". */
    label: string;
    /** "next" for the one likely step, "danger" for what destroys. */
    kind?: "next" | "danger";
}

export interface Question<Id extends string> {
    title: string;
    text?: ReactNode;
    /** The very text that will run. */
    sql?: string;
    /** The way out, which changes nothing: "Keep it", "Stay". It has the focus, and Escape chooses it. */
    stay: string;
    choices: Choice<Id>[];
    /** Takes the question back, for one whose asker gave up. */
    signal?: AbortSignal;
}

interface Asked extends Question<string> {
    answer: (choice: string | undefined) => void;
}

const useQuestions = create<{ asked: Asked[] }>(() => ({ asked: [] }));

/** Asks before something that can't be undone, or when the program can't know what is wanted. Answers nothing for the way out. */
export function ask<Id extends string>(question: Question<Id>): Promise<Id | undefined> {
    return new Promise((resolve) => {
        const asked: Asked = {
            ...question,
            answer(choice) {
                useQuestions.setState(({ asked: all }) => ({ asked: all.filter((other) => other !== asked) }));
                resolve(choice as Id | undefined);
            },
        };
        question.signal?.addEventListener("abort", () => asked.answer(undefined), { once: true });
        if (question.signal?.aborted) {
            resolve(undefined);
        } else {
            useQuestions.setState(({ asked: all }) => ({ asked: [...all, asked] }));
        }
    });
}

function Asking({ title, text, sql, stay, choices, answer }: Asked): ReactNode {
    useClearStuckBodyPointerEventsOnUnmount();
    const before = useRef(document.activeElement);
    return (
        <AlertDialog.Root open onOpenChange={(open) => open || answer(undefined)}>
            <AlertDialog.Portal>
                <AlertDialog.Overlay className="overlay" />
                <AlertDialog.Content
                    className="dialog"
                    onCloseAutoFocus={(event) => {
                        event.preventDefault();
                        (before.current as HTMLElement | null)?.focus();
                    }}
                >
                    <AlertDialog.Title>{title}</AlertDialog.Title>
                    <AlertDialog.Description asChild>
                        <div>{text}</div>
                    </AlertDialog.Description>
                    {sql !== undefined && <pre className="sql-box">{sql}</pre>}
                    <footer>
                        <AlertDialog.Cancel className="plain-button">{stay}</AlertDialog.Cancel>
                        {choices.map(({ id, label, kind }) => (
                            <button
                                key={id}
                                type="button"
                                className={kind ? `push-button ${kind === "danger" ? "danger" : ""}` : "plain-button"}
                                onClick={() => answer(id)}
                            >
                                {label}
                            </button>
                        ))}
                    </footer>
                </AlertDialog.Content>
            </AlertDialog.Portal>
        </AlertDialog.Root>
    );
}

/** Stands once in the window. Questions come one after the other. */
export function Questions(): ReactNode {
    const [first] = useQuestions(({ asked }) => asked);
    return first ? <Asking key={first.title} {...first} /> : null;
}
