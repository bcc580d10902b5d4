/*
 * Turns the facts found while reading the file into controls, so that wrong guesses can be
 * corrected. Which controls appear depends on the kind of file and on what was found in it, such
 * as quotes, notes or empty lines. Most changes go through `read`, which merges them into `known`
 * in the tab's state; the order of day and month is stored in `dayFirst` beside it. The controls
 * show the values from `seen`, so a changed guess appears here once the draft has followed the
 * state. RunningImport shares the delimiter names.
 */
import type { ReactNode } from "react";
import { encodings, type Encoding } from "../../backend/data-import/encodingNames.ts";
import type { FileKnown, FileSeen } from "../../backend/data-import/requests.ts";
import { askValues } from "../pieces/questions.tsx";
import { counted } from "../pieces/shownTimes.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { isTime, type PlannedColumn } from "./importPlan.ts";
import type { ImportState } from "./importState.ts";

/**
 * The map's order is the order of the options. A delimiter that isn't in here gets an additional
 * option of its own, because otherwise the select would have no option for its current value.
 */
const delimiters = new Map([
    [",", "Comma"],
    [";", "Semicolon"],
    ["\t", "Tab"],
    ["|", "Vertical bar"],
]);

/**
 * Falls back to the character itself: ";" gives "Semicolon", but "~" stays "~".
 */
export const delimiterName = (delimiter: string): string => delimiters.get(delimiter) ?? delimiter;

/** Shows "Zoë" in one encoding and "Zoл" in another, so that the user can see which one is right. */
const wordIn = (encoding: string, word: Uint8Array | undefined): string =>
    word === undefined ? "" : `: ${new TextDecoder(encoding).decode(word).replaceAll("\uFFFD", "?")}`;

/**
 * `seen` tells how the file was actually read, while the state's `known` holds just what the user
 * has settled. The columns are needed here only to find out whether a date is still ambiguous.
 */
interface ReadAsProps extends TabProps<ImportState> {
    seen: FileSeen;
    columns: readonly PlannedColumn[];
}

/** Shows how the file is read. Each guess can be changed. */
export function ReadAs({ state, setState, seen, columns }: ReadAsProps): ReactNode {
    // `word` is a sample in raw bytes. If there is one, each encoding option shows it decoded in
    // that encoding, and the select gets its hint; without it, the options are plain names.
    const { form, sheets, word, decimalComma, emptyLines, hasQuotes } = seen;
    // The unit for the count of notes above the names, as workbooks have rows and text files have
    // lines.
    const place = form.kind === "xlsx" ? "row" : "line";
    // `keepsNotes` and `keepsEmpty` are also reasons to show their checkboxes. Once the user has
    // chosen to keep the notes or the empty lines, the file may be read without a count of them,
    // and a checkbox that depended on the count alone would vanish and couldn't be ticked again.
    // Without a count, it has a label without a number.
    const { known } = state;
    // Merges one or more answers into those given before. A key that is passed as undefined
    // overwrites the old answer: the decimals select sends `thousands: undefined` on purpose,
    // since answers about thousands separators don't carry over to another decimal sign.
    const read = (more: FileKnown): void => {
        // With another delimiter or sheet, the columns are different.
        const isOther = more.delimiter !== undefined || more.sheet !== undefined;
        // The spread of `false` adds nothing, so the column choices survive most changes. `read({
        // hasNames: false })` keeps them, while `read({ delimiter: ";" })` replaces them with an
        // empty object, because choices made for the old columns would land on the wrong ones.
        setState({ ...state, known: { ...known, ...more }, ...(isOther && { columns: {} }) });
    };

    // The value "other" is the last option of the select and stands for a question, not for a
    // delimiter. Since the select is bound to `form.delimiter`, it keeps showing the present one
    // while the question is open.
    async function chooseDelimiter(chosen: string): Promise<void> {
        if (chosen !== "other") {
            read({ delimiter: chosen });
            return;
        }
        // A delimiter may have several characters, such as "||", so this asks for text instead of
        // a single key.
        const answers = await askValues({
            title: "What separates the values?",
            stay: "Keep it as it is",
            next: "Use this",
            fields: [{ name: "delimiter", label: "Character or characters" }],
        });
        const delimiter = answers?.get("delimiter");
        // Without an answer, or with nothing entered, the state isn't touched and the file stays
        // as it was read.
        if (delimiter) {
            read({ delimiter });
        }
    }

    // If a value settles the order, there is nothing to choose.
    const isOpen = columns.some(({ column, guess }) => column && isTime(column.type) && guess.openDate !== undefined);
    // The select appears only when some imported time column is ambiguous and `dayFirst` has a
    // value. Before that, Sentence asks the question and its buttons set `dayFirst`; afterwards
    // the answer can be changed here. With `dayFirst` false, for example, the select shows 03/04
    // as 4 March. Undefined and false must not be confused: undefined hides the select.
    const order = isOpen ? state.dayFirst : undefined;
    return (
        <div className="read-as">
            {form.kind !== "xlsx" && (
                <label>
                    Encoding{" "}
                    <select
                        className="field"
                        value={form.encoding}
                        data-hint={word && "The file doesn't say which encoding it has. Choose the one that shows the word correctly"}
                        onChange={({ target }) => read({ encoding: target.value as Encoding })}
                    >
                        {Object.entries(encodings).map(([encoding, name]) => (
                            <option key={encoding} value={encoding}>
                                {name + wordIn(encoding, word)}
                            </option>
                        ))}
                    </select>
                </label>
            )}
            {form.kind === "xlsx" && sheets && (
                <label>
                    Sheet{" "}
                    <select className="field" value={form.sheet} onChange={({ target }) => read({ sheet: target.value })}>
                        {sheets.map((sheet) => (
                            <option key={sheet}>{sheet}</option>
                        ))}
                    </select>
                </label>
            )}
            {form.kind === "delimited" && (
                <>
                    <label>
                        Separator{" "}
                        <select className="field" value={form.delimiter} onChange={({ target }) => void chooseDelimiter(target.value)}>
                            {[...delimiters].map(([delimiter, name]) => (
                                <option key={delimiter} value={delimiter}>
                                    {name}
                                </option>
                            ))}
                            {!delimiters.has(form.delimiter) && <option value={form.delimiter}>{form.delimiter}</option>}
                            <option value="other">Another…</option>
                        </select>
                    </label>
                    <label>
                        Decimals{" "}
                        <select
                            className="field"
                            value={decimalComma ? "comma" : "point"}
                            onChange={({ target }) => read({ decimalComma: target.value === "comma", thousands: undefined })}
                        >
                            <option value="comma">12,50</option>
                            <option value="point">12.50</option>
                        </select>
                    </label>
                </>
            )}
            {form.kind === "delimited" && hasQuotes && (
                <label className="check" data-hint='If not, quotes belong to the text, as in "Big" Joe'>
                    <input
                        type="checkbox"
                        checked={!form.areQuotesText}
                        onChange={({ target }) => read({ areQuotesText: !target.checked })}
                    />
                    Quotes enclose values
                </label>
            )}
            {order !== undefined && (
                <label>
                    03/04 is{" "}
                    <select
                        className="field"
                        value={order ? "day" : "month"}
                        onChange={({ target }) => setState({ ...state, dayFirst: target.value === "day" })}
                    >
                        <option value="day">3 April</option>
                        <option value="month">4 March</option>
                    </select>
                </label>
            )}
            {form.kind !== "json" && (
                <label className="check">
                    <input type="checkbox" checked={form.hasNames} onChange={({ target }) => read({ hasNames: target.checked })} />
                    {form.kind === "xlsx" ? `Row ${form.from} has the names` : `Line ${form.from ?? 1} has the names`}
                </label>
            )}
            {form.kind !== "json" && (form.notes !== undefined || known.keepsNotes) && (
                <label className="check">
                    <input type="checkbox" checked={!known.keepsNotes} onChange={({ target }) => read({ keepsNotes: !target.checked })} />
                    {form.notes === undefined
                        ? "Leave out notes above the names"
                        : `Leave out ${counted(form.notes, place)} above the names`}
                </label>
            )}
            {(emptyLines !== undefined || known.keepsEmpty) && (
                <label className="check">
                    <input type="checkbox" checked={!known.keepsEmpty} onChange={({ target }) => read({ keepsEmpty: !target.checked })} />
                    {emptyLines === undefined
                        ? "Leave out lines without values"
                        : `Leave out ${counted(emptyLines, "line")} without values`}
                </label>
            )}
        </div>
    );
}
