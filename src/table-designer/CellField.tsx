import { useEffect, useId, useLayoutEffect, useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import { createPortal } from "react-dom";
import { fieldOpened, meantText } from "./openField.ts";
import { splitOutside } from "./writtenNames.ts";

/** In pixels. Typing narrows the list down. */
const listHeight = 240;
const mostChoices = 200;

interface Props {
    tab: string;
    label: string;
    /** The initial text of the field. */
    text: string;
    /** Whether the text was just typed, so that typing continues at its end. */
    isTyped: boolean;
    choices: readonly string[];
    /** Whether a choice replaces only the last name in a list. */
    isList: boolean;
    /** Applies the text to the design, or throws what is wrong with it. */
    take: (text: string) => void;
    /** Called when the field closes, with the direction in which the keyboard focus moves on. */
    close: (step: "stay" | "down" | "right" | "left" | "elsewhere") => void;
}

/** Returns where the word being typed begins. */
function wordStart(text: string, isList: boolean): number {
    const last = isList ? (splitOutside(text, ",").at(-1) ?? "") : text;
    return text.length - (text.endsWith(last) ? last.length : 0);
}

/** Returns the matching choices, with those that begin with the typed text first. */
function fitting(choices: readonly string[], typed: string): string[] {
    const wanted = typed.trim().toLowerCase();
    const found = choices.filter((choice) => choice.toLowerCase().includes(wanted));
    const begins = (choice: string): boolean => choice.toLowerCase().startsWith(wanted);
    return [...found.filter(begins), ...found.filter((choice) => !begins(choice))].slice(0, mostChoices);
}

/** The text field over the cell that is being changed, with the choices below it. */
export function CellField({ tab, label, text, isTyped, choices: given, isList, take, close }: Props): ReactNode {
    const [typed, setTyped] = useState(text);
    // In a text of several lines, the arrow keys move between them.
    const choices = typed.includes("\n") ? [] : given;
    const [isTouched, setTouched] = useState(isTyped);
    const [chosen, setChosen] = useState(-1);
    const [problem, setProblem] = useState<string>();
    const [box, setBox] = useState<{ left: number; top?: number; bottom?: number; width: number }>();
    const field = useRef<HTMLTextAreaElement>(null);
    const list = useRef<HTMLDivElement>(null);
    const isClosed = useRef(false);
    const id = useId();
    const start = wordStart(typed, isList);
    const offered = fitting(choices, isTouched ? typed.slice(start) : "").filter((choice) => !isTouched || choice !== typed);

    /** Returns whether the field may close. */
    const finish = (choice?: string): boolean => {
        if (isClosed.current) {
            return true;
        }
        const value = choice ?? meantText(text, field.current!.value);
        try {
            // The text may have changed on the server while the field was open.
            if ((isTouched || choice !== undefined) && (value !== text || isTyped)) {
                take(value);
            }
            isClosed.current = true;
            return true;
        } catch (error) {
            setProblem((error as Error).message);
            return false;
        }
    };
    const latest = useRef(finish);
    useEffect(() => {
        latest.current = finish;
    });
    useEffect(
        () =>
            fieldOpened(tab, () => {
                const wasClosed = isClosed.current;
                const isDone = latest.current();
                if (isDone && !wasClosed) {
                    close("stay");
                }
                return isDone;
            }),
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- one field is open from its first to its last letter
        [],
    );
    useLayoutEffect(() => {
        const input = field.current!;
        input.focus();
        if (isTyped) {
            input.setSelectionRange(text.length, text.length);
        } else {
            input.select();
        }
        const follow = (): void => {
            const { left, top, bottom, width } = input.getBoundingClientRect();
            const isBelow = innerHeight - bottom > listHeight || top < innerHeight / 2;
            setBox({ left, width, ...(isBelow ? { top: bottom } : { bottom: innerHeight - top }) });
        };
        follow();
        const scroller = input.closest(".scroll")!;
        scroller.addEventListener("scroll", follow);
        addEventListener("resize", follow);
        return () => {
            scroller.removeEventListener("scroll", follow);
            removeEventListener("resize", follow);
        };
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- as above
    }, []);
    useLayoutEffect(() => {
        void list.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: "nearest" });
    }, [chosen]);

    function change(value: string, caret = value.length): void {
        setTyped(value);
        setTouched(true);
        setChosen(-1);
        setProblem(undefined);
        requestAnimationFrame(() => field.current?.setSelectionRange(caret, caret));
    }

    function choose(choice: string): void {
        const blank = choice.indexOf("as ()");
        if (blank >= 0) {
            // The expression between the brackets is still to be typed.
            change(choice, blank + "as (".length);
        } else if (isList) {
            change(typed.slice(0, start) + choice);
        } else if (finish(choice)) {
            close("stay");
        }
        field.current?.focus();
    }

    function press(event: KeyboardEvent): void {
        if (event.nativeEvent.isComposing) {
            return;
        }
        const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
        if (step !== undefined && offered.length > 0 && !event.altKey) {
            const places = offered.length + 1;
            setChosen(((chosen + 1 + step + places) % places) - 1);
        } else if (event.key === "Enter" && chosen >= 0) {
            choose(offered[chosen]!);
        } else if (event.key === "Enter") {
            if (finish()) {
                close("down");
            }
        } else if (event.key === "Tab") {
            if (finish()) {
                close(event.shiftKey ? "left" : "right");
            }
        } else if (event.key === "Escape") {
            isClosed.current = true;
            close("stay");
        } else {
            return;
        }
        event.preventDefault();
    }

    return (
        <>
            {/* An <input> would join the lines of a text. */}
            <textarea
                ref={field}
                className="cell-field"
                rows={1}
                role={choices.length > 0 ? "combobox" : undefined}
                aria-label={label}
                aria-expanded={choices.length > 0 ? offered.length > 0 : undefined}
                aria-controls={choices.length > 0 ? id : undefined}
                aria-activedescendant={chosen >= 0 ? `${id}-${chosen}` : undefined}
                aria-invalid={problem !== undefined}
                spellCheck={false}
                autoComplete="off"
                value={typed}
                onChange={({ target }) => {
                    setTyped(target.value);
                    setTouched(true);
                    setChosen(-1);
                    setProblem(undefined);
                }}
                onKeyDown={press}
                onBlur={({ target }) => {
                    // If only the window has lost the focus, the user continues in the field later.
                    if (document.activeElement !== target && !isClosed.current && finish()) {
                        close("elsewhere");
                    }
                }}
            />
            {box
                && (problem !== undefined || offered.length > 0)
                && createPortal(
                    <div
                        className="menu cell-choices"
                        ref={list}
                        style={{ left: box.left, top: box.top, bottom: box.bottom, minWidth: box.width, maxHeight: listHeight }}
                        // The field keeps the focus.
                        onPointerDown={(event) => event.preventDefault()}
                        onMouseDown={(event) => event.preventDefault()}
                    >
                        {problem !== undefined && (
                            <p className="failed" role="alert">
                                {problem}
                            </p>
                        )}
                        <div role="listbox" id={id} aria-label={label}>
                            {offered.map((choice, at) => (
                                <div
                                    key={choice}
                                    id={`${id}-${at}`}
                                    role="option"
                                    aria-selected={at === chosen}
                                    onClick={() => choose(choice)}
                                >
                                    {choice}
                                </div>
                            ))}
                        </div>
                    </div>,
                    document.body,
                )}
        </>
    );
}
