import type { AskRows } from "./catalogQuery.ts";

/** Views have no engine of their own. */
const transactionsOfTable = `
    select coalesce(e.transactions, 'YES') from information_schema.tables t left join information_schema.engines e on e.engine = t.engine
    where t.table_schema = database() and t.table_name = ?`;

/** Whether MySQL can roll back changes to a table of the session's database. */
export async function hasTransactions(ask: AskRows, table: string): Promise<boolean> {
    const [[transactions] = []] = await ask({ text: transactionsOfTable, parameters: [table] });
    return transactions !== "NO";
}
