/*
 * Describes read-only lists about the state of a SQL Server database, an Oracle schema or a whole
 * Oracle server. Each list pairs its queries with a function that turns one row into a label and a
 * note. Rows are texts by position; they are matched with the list's column names first, so that
 * function can use named fields. Nothing here runs a query or keeps state. Where a list has
 * several queries, they must return the same columns in the same order, with an empty text or null
 * for whatever a later one can't tell.
 */
import type { Filegroup } from "../../backend/filegroup-manager/filegroupTypes.ts";
import type { DatapumpJob } from "../../backend/oracle-datapump/datapumpTypes.ts";
import type { OracleInstance } from "../../backend/oracle-instance/instanceTypes.ts";
import type { InvalidObject } from "../../backend/oracle-objects/objectStateTypes.ts";
import type { PackageState } from "../../backend/oracle-packages/packageTypes.ts";
import type { OracleSession } from "../../backend/oracle-sessions/oracleSessionTypes.ts";
import type { Tablespace } from "../../backend/oracle-tablespaces/tablespaceTypes.ts";
import type { EngineId } from "../../language/engines.ts";
import type { IconName } from "../pieces/Icon.tsx";

/**
 * What one row looks like in the tree, already worded for the reader. Numbers, flags and states
 * have become text by then.
 */
interface Shown {
    label: string;
    /**
     * Can be empty, because a later query may leave out everything that the note is made of. For
     * the instance, the second query has no version, status or open mode, so at most the host and
     * the role remain.
     */
    note: string;
}

/** A read-only list about the state of a server. */
export interface StateList {
    label: string;
    icon: IconName;
    /** Later queries need fewer rights and return less. */
    queries: readonly string[];
    /**
     * Expects the values of one row in the order in which the queries select them. A missing or
     * null value counts as an empty text, so a shorter row doesn't fail.
     */
    show: (values: readonly string[]) => Shown;
}

/**
 * Ties the columns and `show` to one type of row, which the result no longer mentions, so lists
 * with different rows fit into one array. The compiler checks that each column is a field of that
 * type, but not that the order matches the queries or that no field is missing. A new column
 * therefore has to be added at the same position in each of the list's queries and in `columns`.
 */
const stateList = <Row extends object>(
    label: string,
    icon: IconName,
    columns: readonly (keyof Row & string)[],
    queries: readonly string[],
    show: (row: Row) => Shown,
): StateList => ({
    label,
    icon,
    queries,
    // For the tablespaces, the values USERS, PERMANENT, ONLINE, 104857600 and 52428800 become an
    // object with name, contents, status, bytes and freeBytes, which is shown as USERS with the
    // note "online, 100 MB, 50 MB free". The values remain texts despite the cast, so the
    // functions compare with "1" or "" and convert numbers themselves.
    show: (values) => show(Object.fromEntries(columns.map((column, at) => [column, values[at] ?? ""])) as Row),
});

/**
 * A part is false if its condition doesn't hold and empty if the server gave no value; both are
 * dropped, so no stray commas appear. Example for packages: a valid specification without a body
 * gives "valid, no body", with an invalid body "valid, body invalid", and with a valid body just
 * "valid", since equal states are mentioned once.
 */
const together = (...parts: (string | false)[]): string => parts.filter((part) => part !== false && part !== "").join(", ");
/**
 * Rounds to whole units of 1024 × 1024 bytes, so 1610612736 gives 1,536 MB and anything below half
 * a unit 0 MB. Callers have to rule out an empty text first: Number("") is 0, and an unknown size
 * would look like an empty file. File groups arrive in kilobytes, because SQL Server counts pages
 * of 8 KB: 1280 pages are 10240 KB, which times 1024 is shown as 10 MB.
 */
const size = (bytes: number): string => `${Math.round(bytes / 1024 ** 2).toLocaleString("en")} MB`;

/** Lists about each database, or about each schema in Oracle. */
export const stateLists: Partial<Record<EngineId, readonly StateList[]>> = {
    mssql: [
        stateList<Filegroup>(
            "File groups",
            "drive",
            ["name", "kind", "isDefault", "isReadOnly", "files", "kilobytes"],
            [
                `SELECT g.name, LOWER(REPLACE(g.type_desc, '_', ' ')), CAST(g.is_default AS int), CAST(g.is_read_only AS int), COUNT(f.file_id), SUM(CAST(f.size AS bigint)) * 8
                FROM sys.filegroups AS g LEFT JOIN sys.database_files AS f ON f.data_space_id = g.data_space_id
                GROUP BY g.name, g.type_desc, g.is_default, g.is_read_only ORDER BY g.name`,
            ],
            ({ name, kind, isDefault, isReadOnly, files, kilobytes }) => ({
                label: name,
                note: together(
                    kind !== "rows filegroup" && kind,
                    isDefault === "1" && "default",
                    isReadOnly === "1" && "read only",
                    `${files} ${files === "1" ? "file" : "files"}`,
                    kilobytes !== "" && size(Number(kilobytes) * 1024),
                ),
            }),
        ),
    ],
    oracle: [
        stateList<PackageState>(
            "State of packages",
            "function",
            ["owner", "name", "specification", "body"],
            [
                `select o.owner, o.object_name, max(case o.object_type when 'PACKAGE' then o.status end), max(case o.object_type when 'PACKAGE BODY' then o.status end)
                from all_objects o where o.object_type in ('PACKAGE', 'PACKAGE BODY') and o.owner = sys_context('USERENV', 'CURRENT_SCHEMA')
                group by o.owner, o.object_name order by o.object_name`,
            ],
            ({ name, specification, body }) => ({
                label: name,
                note: together(
                    specification.toLowerCase(),
                    body === "" ? "no body" : body !== specification && `body ${body.toLowerCase()}`,
                ),
            }),
        ),
    ],
};

/** Lists about the whole server. */
export const serverStateLists: Partial<Record<EngineId, readonly StateList[]>> = {
    oracle: [
        stateList<OracleInstance>(
            "Instance",
            "server",
            ["name", "host", "version", "status", "openMode", "role"],
            [
                "select i.instance_name, i.host_name, i.version, i.status, d.open_mode, d.database_role from v$instance i cross join v$database d",
                `select sys_context('USERENV', 'INSTANCE_NAME'), sys_context('USERENV', 'SERVER_HOST'), '', '', '', sys_context('USERENV', 'DATABASE_ROLE') from dual`,
            ],
            ({ name, host, version, status, openMode, role }) => ({
                label: name,
                note: together(version, host, status.toLowerCase(), openMode.toLowerCase(), role.toLowerCase()),
            }),
        ),
        stateList<Tablespace>(
            "Tablespaces",
            "drive",
            ["name", "contents", "status", "bytes", "freeBytes"],
            [
                `select t.tablespace_name, t.contents, t.status, f.bytes, s.free_bytes from dba_tablespaces t
                left join (select a.tablespace_name, sum(a.bytes) bytes from dba_data_files a group by a.tablespace_name
                    union all select b.tablespace_name, sum(b.bytes) from dba_temp_files b group by b.tablespace_name) f on f.tablespace_name = t.tablespace_name
                left join (select e.tablespace_name, sum(e.bytes) free_bytes from dba_free_space e group by e.tablespace_name) s on s.tablespace_name = t.tablespace_name
                order by t.tablespace_name`,
                "select t.tablespace_name, t.contents, t.status, '', '' from user_tablespaces t order by t.tablespace_name",
            ],
            ({ name, contents, status, bytes, freeBytes }) => ({
                label: name,
                note: together(
                    contents !== "PERMANENT" && contents.toLowerCase(),
                    status.toLowerCase(),
                    bytes !== "" && size(Number(bytes)),
                    // Free space in temporary tablespaces is in a different view.
                    freeBytes !== "" && `${size(Number(freeBytes))} free`,
                ),
            }),
        ),
        stateList<OracleSession>(
            "Sessions",
            "sessions",
            ["sid", "user", "status", "machine", "program", "seconds", "blockedBy"],
            [
                // As ALTER SYSTEM KILL SESSION expects it. In a cluster, the same number may exist in several instances.
                `select s.sid || ',' || s.serial# || case when c.instances > 1 then ',@' || s.inst_id end, s.username, s.status, s.machine, s.program, s.last_call_et,
                    nvl2(s.blocking_session, s.blocking_session || case when c.instances > 1 then ',@' || s.blocking_instance end, null)
                from gv$session s cross join (select count(*) instances from gv$instance) c where s.type = 'USER' order by s.status, s.inst_id, s.sid`,
                `select s.sid || ',' || s.serial#, s.username, s.status, s.machine, s.program, s.last_call_et, s.blocking_session from v$session s
                where s.type = 'USER' order by s.status, s.sid`,
            ],
            ({ sid, user, status, machine, program, seconds, blockedBy }) => ({
                label: `${sid} ${user}`,
                note: together(
                    blockedBy !== "" && `waiting for ${blockedBy}`,
                    `${status.toLowerCase()} for ${seconds} s`,
                    program,
                    machine,
                ),
            }),
        ),
        stateList<InvalidObject>(
            "Invalid objects",
            "warning",
            ["owner", "name", "kind"],
            ["select o.owner, o.object_name, o.object_type from all_objects o where o.status = 'INVALID' order by o.owner, o.object_name"],
            ({ owner, name, kind }) => ({ label: `${owner}.${name}`, note: kind.toLowerCase() }),
        ),
        stateList<DatapumpJob>(
            "Data Pump jobs",
            "job",
            ["owner", "name", "operation", "mode", "state", "attachedSessions"],
            [
                "select j.owner_name, j.job_name, j.operation, j.job_mode, j.state, j.attached_sessions from dba_datapump_jobs j order by j.job_name",
                "select user, j.job_name, j.operation, j.job_mode, j.state, j.attached_sessions from user_datapump_jobs j order by j.job_name",
            ],
            ({ owner, name, operation, mode, state, attachedSessions }) => ({
                label: `${owner}.${name}`,
                note: together(`${operation} ${mode}`.toLowerCase(), state.toLowerCase(), attachedSessions === "0" && "nobody attached"),
            }),
        ),
    ],
};

/** If a login may not see something, Oracle reports that it doesn't exist. */
export const missingRight = "This login can't see them. A DBA can run: grant select_catalog_role to the user.";
