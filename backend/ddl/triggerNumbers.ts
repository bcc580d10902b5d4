import { quotedName } from "../../language/sqlNames.ts";
import type { AskRows } from "../catalogQuery.ts";

/** Without a schema, the table is in the session's own. */
const insertTriggers = `
    SELECT g.owner, g.trigger_body FROM all_triggers g
    WHERE g.table_owner = COALESCE(:1, SYS_CONTEXT('USERENV', 'CURRENT_SCHEMA')) AND g.table_name = :2
        AND g.status = 'ENABLED' AND g.trigger_type LIKE 'BEFORE%' AND g.triggering_event LIKE '%INSERT%'`;

const name = String.raw`(?:"[^"]+"|[\w$#]+)`;
const next = (form: number): string => String.raw`(?:(?<owner${form}>${name})\.)?(?<sequence${form}>${name})\.nextval`;
/** `select orders_seq.nextval into :new.id` or `:new.id := nvl(:new.id, orders_seq.nextval)`. */
const numbering = new RegExp(
    String.raw`${next(1)}\s+into\s+:new\.(?<column1>${name})|:new\.(?<column2>${name})\s*:=\s*(?:\w+\s*\(\s*:new\.${name}\s*,\s*)?${next(2)}`,
    "gi",
);

const stored = (written: string): string => (written.startsWith('"') ? written.slice(1, -1) : written.toUpperCase());

/**
 * Older Oracle schemas have no identity columns, but triggers that take numbers from a sequence. Returns what would be the defaults of these
 * columns, by their names.
 */
export async function triggerNumbers(ask: AskRows, schema: string, table: string): Promise<Map<string, string>> {
    const triggers = await ask({ text: insertTriggers, parameters: [schema, table] });
    return new Map(
        triggers.flatMap(([triggerOwner, body]) =>
            Array.from(String(body).matchAll(numbering), ({ groups = {} }): [string, string] => {
                const { column1, owner1, sequence1, column2 = column1, owner2 = owner1, sequence2 = sequence1 } = groups;
                const path = [owner2 === undefined ? String(triggerOwner) : stored(owner2), stored(sequence2!)];
                return [stored(column2!), `${path.map((part) => quotedName("oracle", part)).join(".")}.NEXTVAL`];
            }),
        ),
    );
}
