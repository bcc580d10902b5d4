// Where MySQL and MariaDB store credentials for themselves and for other servers.
import { StatementError, type BackendSession } from "../../sessions/backendSession.ts";

/** The only variable with a password that the server shows. */
export const secretVariable = "report_password";
const inVariables = `select 1 from dual where @@global.${secretVariable} <> ''`;

interface Hiding {
    /** The columns that contain the secret, by their tables. */
    tables: Record<string, string[]>;
    /** A quick query that returns nothing if there can't be any secret. Searching the tables may take longer. */
    first?: string;
    /** What a secret looks like, if these columns also contain other values. */
    pattern?: string;
}

const address = "://[^[:space:]:/@]*:[^[:space:]/@]+@";

const hidings: Hiding[] = [
    {
        tables: {
            "mysql.user": ["password", "authentication_string", "user_attributes"],
            "mysql.global_priv": ["priv"],
            "mysql.servers": ["password", "options"],
            "mysql.password_history": ["password"],
            "mysql.slave_master_info": ["user_password"],
            "mysql.spider_tables": ["password"],
            "mysql.spider_link_mon_servers": ["password"],
            "mysql.spider_xa_member": ["password"],
            "mysql.general_log": ["argument"],
            "mysql.slow_log": ["sql_text"],
        },
    },
    {
        // The statements of other sessions.
        tables: {
            "information_schema.processlist": ["info"],
            "information_schema.innodb_trx": ["trx_query"],
            "performance_schema.processlist": ["info"],
            "performance_schema.threads": ["processlist_info"],
            "performance_schema.events_statements_current": ["sql_text"],
            "performance_schema.events_statements_history": ["sql_text"],
            "performance_schema.events_statements_history_long": ["sql_text"],
            "performance_schema.events_statements_summary_by_digest": ["query_sample_text"],
            "performance_schema.prepared_statements_instances": ["sql_text"],
            "sys.processlist": ["current_statement", "last_statement"],
            "sys.session": ["current_statement", "last_statement"],
            "sys.innodb_lock_waits": ["waiting_query", "blocking_query"],
            "sys.schema_table_lock_waits": ["waiting_query"],
        },
        pattern: `identified[[:space:]]+(by|via|with)|password[[:space:]]*=?[[:space:]]*[(]?[''"]|${address}`,
    },
    {
        // Tables may be on other servers, with the address and the password in their options.
        tables: {
            "information_schema.tables": ["table_comment", "create_options"],
            "information_schema.partitions": ["partition_comment"],
        },
        first: "select 1 from information_schema.engines where engine in ('CONNECT', 'FEDERATED', 'SPIDER') and support in ('YES', 'DEFAULT')",
        pattern: `password[[:space:]]*[=''"]|${address}`,
    },
    {
        tables: {
            "information_schema.global_variables": ["variable_value"],
            "information_schema.session_variables": ["variable_value"],
            "information_schema.system_variables": ["session_value", "global_value", "default_value"],
            "performance_schema.global_variables": ["variable_value"],
            "performance_schema.session_variables": ["variable_value"],
            "performance_schema.variables_by_thread": ["variable_value"],
            "performance_schema.persisted_variables": ["variable_value"],
        },
        first: inVariables,
    },
];

/** Errors for something that doesn't exist or that this login can't see. Its queries can't see it either. */
const notThere = new Set(["1044", "1054", "1142", "1143", "1146", "1193", "1227"]);

async function finds(question: string, session: BackendSession, signal: AbortSignal): Promise<boolean> {
    try {
        return (await session.rows(question, { signal })).length > 0;
    } catch (error) {
        if (error instanceof StatementError && notThere.has(error.code ?? "")) {
            return false;
        }
        throw error;
    }
}

export const hasSecretVariable = (session: BackendSession, signal: AbortSignal): Promise<boolean> => finds(inVariables, session, signal);

/** Whether reading a table, or anything with its name, would reveal a password now. `reads` knows the columns that a query names. */
export async function tellsPassword(
    name: string,
    reads: (column: string) => boolean,
    session: BackendSession,
    signal: AbortSignal,
): Promise<boolean> {
    if (name.endsWith(`.${secretVariable}`)) {
        return hasSecretVariable(session, signal);
    }
    // The sys schema has two versions of each view.
    const table = name.replace("sys.x$", "sys.");
    const hiding = hidings.find(({ tables }) => Object.hasOwn(tables, table));
    const columns = hiding?.tables[table] ?? [];
    if (!columns.some(reads)) {
        return false;
    }
    const { first, pattern } = hiding!;
    return (
        (first === undefined || (await finds(first, session, signal)))
        && (pattern === undefined
            || (await finds(
                `select 1 from ${table} where concat_ws(' ', ${columns.join(", ")}) regexp '${pattern}' limit 1`,
                session,
                signal,
            )))
    );
}
