/*
 * Shows one tool call as a line with a title and a short note, which expands to the SQL and the
 * result. The wording depends on how far the call has come: a call without a result is either
 * under way or was interrupted, and `isLatest` tells which. Successful results of tools that have
 * a result page are shown in it, and other results as text.
 */
import { useState, type ReactNode } from "react";
import { connectionOf } from "../connections/connectionStore.ts";
import { Icon } from "../pieces/Icon.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { counted } from "../pieces/shownTimes.ts";
import type { ToolCall } from "./conversation.ts";
import { isResultPage, ResultPage } from "./ResultPage.tsx";
import { putIntoScript, SqlBox } from "./SqlBox.tsx";

/** Converts "read_table" into "Read a table". */
const plainName = (tool: string): string => tool.charAt(0).toUpperCase() + tool.slice(1).replaceAll("_", " ");

/**
 * For example, "read_table" with the table "orders" on a connection named Shop gives "Read table:
 * orders, Shop", and a query that changed rows there gives "Changed Shop".
 */
function titleOf({ tool, input, result }: ToolCall, isUnderWay: boolean): string {
    // The input's fields have no fixed types, so each is checked before use. If the connection
    // isn't found, the title does without its name.
    const connection = typeof input.connection === "string" ? connectionOf(input.connection) : undefined;
    const place = connection?.name ?? "";
    if (tool === "run_query") {
        // The order matters: changed rows are looked for before a failure, so a result that
        // reports some is called "Changed" in either case.
        const verb = isUnderWay
            ? "Asks"
            : Number(result?.data?.changed ?? 0) > 0
              ? "Changed"
              : !result || result.failed
                ? "Asked"
                : "Read from";
        return `${verb} ${place || "a connection"}`;
    }
    const table = typeof input.table === "string" ? `: ${input.table}` : "";
    // An empty place adds nothing, not even the comma.
    return `${plainName(tool)}${table}${place && `, ${place}`}`;
}

function noteOf({ result }: ToolCall): string {
    if (!result) {
        // The agent was stopped or has crashed. An allowed change may have run anyway, which the record shows.
        return "Interrupted";
    }
    if (result.failed) {
        return "Not done";
    }
    const { rows, isCutOff, changed } = (result.data ?? {}) as { rows?: unknown[]; isCutOff?: boolean; changed?: number };
    // A count of 0 falls through to the rows, so a statement that changed nothing isn't noted as
    // "0 rows" here.
    if (changed) {
        return counted(changed, "row");
    }
    // Results without a list of rows get an empty note. If the rows were cut off, the count only
    // covers those that were delivered, hence "the first".
    return Array.isArray(rows) ? `${isCutOff ? "the first " : ""}${counted(rows.length, "row")}` : "";
}

/** One call of a tool, as a line that can be expanded. */
export function CallView({ call, chat, isLatest }: { call: ToolCall; chat: string; isLatest: boolean }): ReactNode {
    // The state below takes its initial value from the first render only. A result page that
    // opened during the answer stays open when `isLatest` turns false.
    const { tool, input, result } = call;
    // Rows are what users want to see. Other calls only show how the assistant got there.
    const [isOpen, setOpen] = useState(isLatest && isResultPage(tool));
    // When the answer has ended, `isLatest` is false, and a call that still has no result changes
    // from the ring to "Interrupted".
    const isUnderWay = isLatest && !result;
    const sql = typeof input.sql === "string" ? input.sql : undefined;
    // Failed calls are shown as text even if their tool has a page, so that the reason can be
    // read.
    const hasPage = result?.data !== undefined && !result.failed && isResultPage(tool);
    return (
        <section className="call" data-open={isOpen || undefined}>
            <div className="call-head">
                <button type="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
                    <Icon name="unfold" />
                    <span>{titleOf(call, isUnderWay)}</span>
                    {isUnderWay ? (
                        <Ring label="In progress" />
                    ) : (
                        <small className={result?.failed ? "failed" : undefined}>{noteOf(call)}</small>
                    )}
                </button>
                {sql !== undefined && (
                    <button type="button" className="quiet-button" onClick={() => putIntoScript(chat, sql, input)}>
                        Open in a script
                    </button>
                )}
            </div>
            {isOpen && (
                <div className="call-content">
                    {sql !== undefined && <SqlBox text={sql} />}
                    {hasPage ? (
                        <ResultPage call={call} chat={chat} />
                    ) : (
                        result && <pre className="call-text">{result.text || JSON.stringify(result.data, undefined, 2)}</pre>
                    )}
                </div>
            )}
        </section>
    );
}
