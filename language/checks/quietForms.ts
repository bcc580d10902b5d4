import type { DialectId } from "../../grammars/dialects.ts";
import { mysql } from "./quietForms/mysql.ts";
import { plpgsql } from "./quietForms/plpgsql.ts";
import { plsql } from "./quietForms/plsql.ts";
import { tsql } from "./quietForms/tsql.ts";

/** Rare statements, which the grammars only partly support. An error in them is only shown if its cause is clear. */
export const rareStatements: Record<DialectId, RegExp> = {
    tsql: /^(?:(?:CREATE|ALTER|DROP) (?:AGGREGATE|APPLICATION|ASSEMBLY|ASYMMETRIC|AUTHORIZATION|AVAILABILITY|BROKER|CERTIFICATE|COLUMN|CONTRACT|CREDENTIAL|CRYPTOGRAPHIC|DATABASE|DEFAULT|ENDPOINT|EVENT|EXTERNAL|FULLTEXT|LOGIN|MASTER|MESSAGE|PARTITION|PRIMARY|QUEUE|REMOTE|RESOURCE|ROLE|ROUTE|RULE|SEARCH|SECURITY|SELECTIVE|SEQUENCE|SERVER|SERVICE|SPATIAL|STATISTICS|SYMMETRIC|TYPE|USER|WORKLOAD|XML)|(?:ADD|BACKUP|BULK|COPY|DBCC|DENY|DISABLE|ENABLE|GET|MOVE|RECEIVE|RENAME|RESTORE|REVOKE|SEND|WAITFOR)|(?:BEGIN|END) (?:DIALOG|CONVERSATION)|(?:OPEN|CLOSE) (?:ALL|MASTER|SYMMETRIC))\b/,
    plsql: /^(?:\d+|(?:CREATE|ALTER|DROP) (?:OR REPLACE )?(?:ANALYTIC|ATTRIBUTE|AUDIT|BIGFILE|CLUSTER|CONTEXT|CONTROLFILE|DATABASE|DIMENSION|DIRECTORY|DISKGROUP|EDITION|FLASHBACK|HIERARCHY|INDEXTYPE|INMEMORY|JAVA|LIBRARY|LOCKDOWN|LOGICAL|MULTIVALUE|OPERATOR|OUTLINE|PFILE|PLUGGABLE|PROFILE|RESOURCE|RESTORE|ROLE|ROLLBACK|SESSION|SMALLFILE|SPFILE|SYSTEM|TABLESPACE|TEMPORARY|UNDO|USER|ZONEMAP)|ALTER INDEX|DROP INDEX|ADMINISTER|ANALYZE|ASSOCIATE|AUDIT|DISASSOCIATE|FLASHBACK|NOAUDIT|PURGE|SET ROLE)\b/,
    plpgsql: /^(?!)/,
    mysql: /^(?!)/,
};

/**
 * Valid SQL that a grammar doesn't support. Each form has a `»` where the parser reports an error. A statement with its error in that place
 * counts as correct, while errors elsewhere in it are still shown. A form without `»` is a statement that the grammar hardly supports at
 * all.
 *
 * `*` is anything, `**` the sign, `a|b` one of these words or signs, `x` any single word or name, `@x` a variable, `''` a string,
 * `(...)` a pair of parentheses. In each list, statements come first, then what may be anywhere in one, both in alphabetical order.
 */
export const quietForms: Record<DialectId, string> = { tsql, plsql, plpgsql, mysql };
