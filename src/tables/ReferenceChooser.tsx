/*
 * Lets the user search the table that a foreign key refers to and puts the key of the chosen row
 * into the grid. ReferenceChooser opens the dialog for the tab named in the shared store, and
 * Choices does the searching. Each change of the text starts a delayed request, whose answer
 * replaces the list unless the text has changed again. A choice by Enter or click first closes the
 * dialog through done and then fills the cells through put.
 */
import { Dialog } from "radix-ui";
import { useEffect, useId, useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import { laterFill } from "./laterFill.ts";
import { useReferenceChoice } from "./referenceChoice.ts";
import { choosableReference } from "./references.ts";
import type { TableModel } from "./tableModel.ts";
import { tableRequests } from "./tableRequests.ts";

/** The search starts after a pause in typing (ms). */
const patience = 150;

interface Found {
    /**
     * The text that these choices answer, which may be older than what the input holds now. Enter
     * compares the two.
     */
    typed: string;
    choices: [value: string, label: string][];
    /**
     * Set if the search failed. The list is then empty and this message takes the place of
     * "Nothing matches".
     */
    problem?: string;
}

function Choices({ tab, model, reference, done }: { tab: string; model: TableModel; reference: number; done: () => void }): ReactNode {
    const { targetTable } = model.shape.references[reference]!;
    const [typed, setTyped] = useState("");
    const [active, setActive] = useState(0);
    const [found, setFound] = useState<Found>();
    const id = useId();
    // The initializer runs once when the dialog opens, so put stays the same function. A new one
    // in each render would restart the search, since the effect depends on it.
    const [put] = useState(() => laterFill(model));
    /** If the user pressed Enter before the server responded, the first row found is used. */
    const isAwaited = useRef(false);
    // The effect reads the displayed list from this ref. Depending on the state instead would
    // start a new search after each answer.
    const shown = useRef<Found["choices"]>([]);
    useEffect(() => {
        // Does nothing until the timer has fired, because before that there is no request to
        // cancel.
        let stop = (): void => {};
        const timer = setTimeout(() => {
            const asking = tableRequests.choices(tab, model.place, reference, typed);
            let isOver = false;
            const take = (choices: Found["choices"]): void => {
                // With an empty answer there is nothing to take, so the dialog stays open and says
                // so.
                if (isAwaited.current && choices[0]) {
                    done();
                    put(choices[0][0]);
                } else {
                    // An entry that is already marked stays marked.
                    setActive((at) =>
                        Math.max(
                            0,
                            choices.findIndex(([value]) => at > 0 && value === shown.current[at]?.[0]),
                        ),
                    );
                    shown.current = choices;
                    setFound({ typed, choices });
                }
            };
            asking.then(
                (choices) => isOver || take(choices),
                ({ message }: Error) => isOver || setFound({ typed, choices: [], problem: message }),
            );
            // The flag is set before cancelling, so that neither a late answer nor an error caused
            // by the cancelling reaches the state.
            stop = () => {
                isOver = true;
                asking.cancel();
            };
        }, patience);
        return () => {
            clearTimeout(timer);
            stop();
        };
    }, [tab, model, reference, typed, done, put]);
    // The previous choices stay visible while a new search runs. Before the first answer the list
    // is empty.
    const choices = found?.choices ?? [];

    function choose(at: number): void {
        const choice = choices[at];
        if (choice) {
            done();
            put(choice[0]);
        }
    }
    function press(event: KeyboardEvent): void {
        const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
        // While an input method is composing a character, Enter and the arrows belong to it and
        // must not choose a row.
        if (event.nativeEvent.isComposing) {
            return;
        }
        if (step !== undefined && choices.length > 0) {
            event.preventDefault();
            // Adding the length keeps the result from being negative and lets the mark wrap
            // around. With 5 choices, Up from 0 gives (0 - 1 + 5) % 5 = 4, and Down from 4 gives
            // 0.
            const next = (active + step + choices.length) % choices.length;
            setActive(next);
            document.getElementById(`${id}-${next}`)?.scrollIntoView({ block: "nearest" });
        } else if (event.key === "Enter") {
            event.preventDefault();
            // If the list still belongs to an earlier text, the marked row isn't what the user
            // asked for. Enter is then remembered until the matching answer arrives.
            isAwaited.current = found?.typed !== typed;
            if (!isAwaited.current) {
                choose(active);
            }
        }
    }
    return (
        <>
            <Dialog.Title className="only-spoken">Rows of {targetTable}</Dialog.Title>
            <input
                role="combobox"
                aria-label={`Find a row of ${targetTable}`}
                aria-expanded="true"
                aria-autocomplete="list"
                aria-controls={id}
                aria-activedescendant={choices.length > 0 ? `${id}-${active}` : undefined}
                placeholder={`Find a row of ${targetTable}`}
                value={typed}
                onKeyDown={press}
                onChange={({ target }) => {
                    // Further typing withdraws an Enter that is still waiting. Otherwise the first
                    // row found for the new text would be taken without being confirmed.
                    isAwaited.current = false;
                    setTyped(target.value);
                    setActive(0);
                }}
            />
            <div role="listbox" id={id} aria-label={`Rows of ${targetTable}`}>
                {choices.map(([value, label], at) => (
                    <div
                        key={value}
                        id={`${id}-${at}`}
                        role="option"
                        aria-selected={at === active}
                        onPointerMove={() => setActive(at)}
                        onClick={() => choose(at)}
                    >
                        <span>{label || value}</span>
                        {label && <kbd>{value}</kbd>}
                    </div>
                ))}
            </div>
            {found && choices.length === 0 && <p role="status">{found.problem ?? `Nothing matches "${found.typed}".`}</p>}
        </>
    );
}

/**
 * The second argument replaces the whole state instead of merging, which removes the tab and the
 * model. It is defined outside the components so that its identity never changes, as the search
 * effect depends on it.
 */
const done = (): void => useReferenceChoice.setState({}, true);

/** Searches for a row of another table and puts its key into the selected cells. */
export function ReferenceChooser({ tab }: { tab: string }): ReactNode {
    const { tab: asking, model } = useReferenceChoice();
    const reference = choosableReference(model);
    // The store is shared by the tabs, so each chooser checks whether it is the one being asked.
    if (asking !== tab || !model || reference === undefined) {
        return null;
    }
    return (
        <Dialog.Root open onOpenChange={(open) => open || done()}>
            <Dialog.Portal>
                <Dialog.Overlay className="overlay" />
                <Dialog.Content className="finder" aria-describedby={undefined}>
                    <Choices tab={tab} model={model} reference={reference} done={done} />
                </Dialog.Content>
            </Dialog.Portal>
        </Dialog.Root>
    );
}
