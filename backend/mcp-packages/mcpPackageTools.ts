/*
 * Gives a model two read-only tools for the packages of an Oracle schema: one lists them with
 * their status, the other reads source text and compile errors. Both handlers go through `ask`,
 * which gets a session from `queries.within`, turns away other engines and hands over a function
 * that runs catalog statements under one time limit. The handlers fetch complete results and cut a
 * page out of them in memory. Nothing is remembered between calls, so the caller carries the
 * position along as `skip`.
 */
import { z } from "zod";
import { withTimeLimit } from "../../desktop/timeLimit.ts";
import { placeInput } from "../ai-workspace/schemaTools.ts";
import { askCatalog, catalogQuery, type AskRows } from "../catalogQuery.ts";
import type { AssistantQueries } from "../mcp-server/assistantQueries.ts";
import { dataNotice, type ToolCall, type ToolTable } from "../mcp-server/toolTable.ts";
import type { PackageState } from "../oracle-packages/packageTypes.ts";

/** If no owner is given, the session's current schema is used. */
const owner = "nvl(:1, sys_context('USERENV', 'CURRENT_SCHEMA'))";

/**
 * Values are bound by position: `:1` is the owner in each query, and `text` and `errors` then take
 * the name and the object type. Oracle keeps a package and its body as two objects of the same
 * name, so `list` folds both rows into one with `max(case ...)`. The fixed sort orders let
 * consecutive pages fit together.
 */
export const packageQueries = {
    list: catalogQuery(
        "owner name specification body",
        `select o.owner, o.object_name, max(case o.object_type when 'PACKAGE' then o.status end),
            max(case o.object_type when 'PACKAGE BODY' then o.status end) from all_objects o
            where o.object_type in ('PACKAGE', 'PACKAGE BODY') and o.owner = ${owner} group by o.owner, o.object_name order by o.object_name`,
    ),
    text: catalogQuery(
        "line text",
        `select s.line, s.text from all_source s where s.owner = ${owner} and s.name = :2 and s.type = :3 order by s.line`,
    ),
    errors: catalogQuery(
        "line text",
        `select e.line, e.text from all_errors e where e.owner = ${owner} and e.name = :2 and e.type = :3 and e.attribute = 'ERROR'
            order by e.sequence`,
    ),
};

const linesAtOnce = 500;
const packagesAtOnce = 200;
const patience = 30_000;

/** Adds the tools for the packages of Oracle databases. */
export function registerMcpPackageTools(tools: ToolTable, queries: Pick<AssistantQueries, "within">): void {
    const ask = <Answer>(connection: string, call: ToolCall, work: (rows: AskRows) => Promise<Answer>): Promise<Answer> =>
        queries.within({ connection }, call, async (session, engine) => {
            // The engine is known only once the connection has been looked up, so the check is in
            // here, ahead of the first statement.
            if (engine !== "oracle") {
                throw new Error("Only Oracle databases have packages. Choose another connection, or use list_tables and run_query.");
            }
            // Created once per call, so the two queries of read_package share these 30 seconds.
            // The caller's own cancellation still applies.
            const signal = withTimeLimit(call.signal, patience);
            return work((statement) => session.rows(statement, { signal }));
        });
    const ownerInput = { owner: z.string().default("").describe("Its schema; leave it out for the connection's own") };

    tools.add({
        name: "list_packages",
        title: "List packages",
        description: `Lists the packages of an Oracle schema, ${packagesAtOnce} at a time.
Returns their names and whether specification and body are valid. ${dataNotice}`,
        input: { connection: placeInput.connection, ...ownerInput, skip: z.number().int().min(0).default(0) },
        reads: true,
        run: ({ connection, owner: schema, skip }, call) =>
            ask(connection, call, async (rows) => {
                const all: PackageState[] = await askCatalog(rows, packageQueries.list, [schema]);
                const packages = all.slice(skip, skip + packagesAtOnce);
                // An empty status means that there is no such object: a valid package without a
                // body reads "specification valid, body missing".
                const lines = packages.map(
                    ({ name, specification, body }) =>
                        `${name}: specification ${specification.toLowerCase() || "missing"}, body ${body.toLowerCase() || "missing"}`,
                );
                // With 450 packages and skip 200, the page holds 200, so 50 remain and the note
                // names skip 400. If skip is past the end, this is negative, the note is left out
                // and the text is "None.".
                const more = all.length - skip - packages.length;
                const note = more > 0 ? [`${more} more: ask again with skip ${skip + packages.length}.`] : [];
                return { text: [...lines, ...note].join("\n") || "None.", data: { packages } };
            }),
    });

    tools.add({
        name: "read_package",
        title: "Read a package",
        description: `Reads the text of a package's specification or body, ${linesAtOnce} lines at a time, with their numbers.
Also returns the compiler's errors. To change a package, send its CREATE statement to run_query. ${dataNotice}`,
        input: {
            connection: placeInput.connection,
            ...ownerInput,
            name: z.string().min(1).describe("As returned by list_packages"),
            part: z.enum(["specification", "body"]).default("specification"),
            skip: z.number().int().min(0).default(0).describe("The number of lines that you already have"),
        },
        reads: true,
        run: ({ connection, owner: schema, name, part, skip }, call) =>
            ask(connection, call, async (rows) => {
                // The order must match `:1`, `:2` and `:3`, and the same values serve both queries
                // below.
                const which = [schema, name, part === "body" ? "PACKAGE BODY" : "PACKAGE"];
                const lines = await askCatalog(rows, packageQueries.text, which);
                // Looks at the complete text instead of the page, so a skip past the end gives an
                // empty page and not this error.
                if (lines.length === 0) {
                    throw new Error(`There is no ${part} of ${name} that this login is allowed to see. list_packages returns the names.`);
                }
                // Errors aren't paged. Each page repeats the full list, because an error may
                // concern a line on another page.
                const errors = await askCatalog(rows, packageQueries.errors, which);
                const shown = lines.slice(skip, skip + linesAtOnce).map(({ line, text }) => `${line}: ${text.trimEnd()}`);
                const more = lines.length - skip - shown.length;
                const text = [
                    ...shown,
                    ...(more > 0 ? [`${more} more lines: ask again with skip ${skip + shown.length}.`] : []),
                    ...errors.map((error) => `Error in line ${error.line}: ${error.text.trim()}`),
                ].join("\n");
                return { text, data: { name, part, lines: shown, errors } };
            }),
    });
}
