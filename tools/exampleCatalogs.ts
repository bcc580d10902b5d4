// Catalog rows of two servers that tests can't have. They follow the documentation, so they test how the rows are read, not the servers.
import { mssqlBulkTableQueries, mssqlQueries } from "../backend/mssqlQueries.ts";
import { oracleQueries } from "../backend/oracleQueries.ts";
import { answerCatalog } from "./catalogAnswers.ts";

/**
 * A line is one row, with fields set apart by bars. Object ids tie the answers together: 2 is
 * sales.Orders in names, columns, indexes and checks. Id 8 isn't in names, as it is the table
 * behind the type Ids, found through the last field of userTypes. Lengths are in bytes, so
 * nvarchar 100 holds 50 characters, and -1 means max. Column 0 in comments is the table itself,
 * and parameter 0 is the return value. The text of view 3 says Sums though it is named Totals, as
 * happens after sp_rename. Tax has parameters but no text.
 */
export const exampleMssqlCatalog = answerCatalog(
    { ...mssqlQueries, ...mssqlBulkTableQueries },
    {
        database: "shop | 16.0.4105.2 | Latin1_General_CI_AS",
        schemas: "1 | dbo\n5 | sales",
        names: `1 | dbo | Customers | U | 0
            2 | sales | Orders | U | 0
            3 | sales | Totals | V | 0
            4 | dbo | Tax | FN | 0
            5 | sales | OnOrder | TR | 2
            6 | dbo | Numbers | SO | 0
            7 | dbo | Clients | SN | 0`,
        tables: "1 | 0 | SCHEMA_AND_DATA | | NONE\n2 | 0 | SCHEMA_AND_DATA | sales.OrdersHistory | PAGE",
        columns: `1 | 1 | Id | sys | int | 0 | 4 | 10 | 0 | | 0 | 0 | 0 | 0 | 0 | 0 | 10 | 1
            1 | 2 | Name | sys | nvarchar | 0 | 100 | 0 | 0 | Latin1_General_BIN2 | 1 | 0 | 0 | 0 | 0 | 0 | | | | | DF_Name | ('?') | 1
            2 | 1 | Id | sys | int | 0 | 4 | 10 | 0 | | 0 | 0 | 0 | 0 | 0 | 0
            2 | 2 | Customer | sys | int | 0 | 4 | 10 | 0 | | 1 | 0 | 0 | 0 | 0 | 0
            2 | 3 | Total | sys | decimal | 0 | 9 | 18 | 2 | | 0 | 0 | 0 | 0 | 0 | 0 | | | ([Net]*(1.2)) | 1
            2 | 4 | Since | sys | datetime2 | 0 | 8 | 27 | 7 | | 0 | 0 | 0 | 0 | 1 | 1
            2 | 5 | Until | sys | datetime2 | 0 | 8 | 27 | 7 | | 0 | 0 | 0 | 0 | 1 | 2
            2 | 6 | ledger_start_transaction_id | sys | bigint | 0 | 8 | 19 | 0 | | 0 | 0 | 0 | 0 | 1 | 5
            8 | 1 | Id | sys | int | 0 | 4 | 10 | 0 | | 0 | 0 | 0 | 0 | 0 | 0
            3 | 1 | Total | sys | varchar | 0 | -1 | 0 | 0 | Latin1_General_CI_AS | 1 | 0 | 0 | 0 | 0 | 0`,
        masks: '1 | 2 | partial(1,"x",0)',
        indexes: `1 | 1 | PK__Customer__3214EC07 | CLUSTERED | 1 | 1 | 0 | 1 | 0 | 0 | 0 | 0
            8 | 1 | PK__TT_Ids__3214EC07 | CLUSTERED | 1 | 1 | 0 | 1 | 0 | 0 | 0 | 0
            2 | 2 | IX_Orders | NONCLUSTERED | 0 | 0 | 0 | | 0 | 80 | 0 | 0 | ([Total]>(0)) | ByMonth | Total | PAGE`,
        indexColumns: "1 | 1 | 1 | 0 | 0\n8 | 1 | 1 | 0 | 0\n2 | 2 | 2 | 1 | 0\n2 | 2 | 3 | 0 | 1",
        foreignKeys: "2 | FK_Orders | 1 | 2 | 1 | SET_NULL | NO_ACTION | 1 | 1 | 1",
        checks: "2 | CK_Total | ([Total]>=(0)) | 0 | 1 | 0",
        modules:
            "3 | CREATE VIEW Sums AS SELECT 1 AS Total | 1 | 1\n4 | | 1 | 1\n5 | CREATE TRIGGER sales.OnOrder ON sales.Orders AFTER INSERT AS RETURN | 1 | 0",
        parameters: "4 | 0 | | decimal | 9 | 10 | 2 | 1\n4 | 1 | @amount | decimal | 9 | 10 | 2 | 0",
        triggers: "5 | 1",
        sequences: "6 | bigint | 1 | 1 | 1 | 9223372036854775807 | 0 | 1 | 50",
        userTypes: "dbo | Ids | | | | | | 8\ndbo | Email | nvarchar | 400 | 0 | 0 | 0 |",
        synonyms: "7 | [dbo].[Customers]",
        comments: "1 | 0 | who buys\n1 | 2 | in full",
        needs: "3 | 2",
    },
);

/**
 * Here names, not ids, join the rows. The constraint EMP_NAME uses the index EMP_NAME_BOSS, which
 * is nonunique and has one column more, so neither name nor columns can be assumed equal. The
 * SYS_NC columns of EMP_NAME_IX get their meaning from indexExpressions by index and position: 1
 * is UPPER("NAME"), 2 is "BOSS", descending. NAME has two NOT NULL checks, one with a generated
 * name and one with a user's. The default of YEARLY is its virtual expression, and that of ID an
 * identity's sequence. LONG_NAME and PEOPLE end in a line comment, which would swallow anything
 * appended on the same line.
 */
export const exampleOracleCatalog = answerCatalog(oracleQueries, {
    database: "HR | shop | 19.21.0.0.0",
    names: `TABLE | HR | EMPLOYEES | VALID
        VIEW | HR | PEOPLE | VALID
        FUNCTION | HR | TAX | VALID
        PACKAGE | HR | EMP_PKG | INVALID
        TRIGGER | HR | EMP_BI | VALID
        SYNONYM | HR | STAFF | VALID`,
    tables: "EMPLOYEES | NO | N | | | NO | USERS\nSUMS | NO | N | | | NO | USERS",
    columns: `EMPLOYEES | ID | NUMBER | | 22 | 0 | | 10 | 0 | N | NO | NO | YES | YES
        EMPLOYEES | NAME | VARCHAR2 | | 400 | 100 | C | | | N | NO | NO | NO
        EMPLOYEES | YEARLY | NUMBER | | 22 | 0 | | | | Y | YES | NO | NO
        EMPLOYEES | PLACE | SDO_GEOMETRY | MDSYS | 1 | 0 | | | | Y | NO | YES | NO
        EMPLOYEES | BOSS | NUMBER | | 22 | 0 | | 10 | 0 | Y | NO | NO | NO
        PEOPLE | NAME | VARCHAR2 | | 400 | 100 | C | | | N | NO | NO | NO`,
    defaults: "EMPLOYEES | ID | HR.ISEQ$$_73401.nextval\nEMPLOYEES | BOSS | NULL\nEMPLOYEES | YEARLY | ID*12",
    identities: "EMPLOYEES | ID | BY DEFAULT",
    constraints: `EMPLOYEES | EMP_PK | P | | | | ENABLED | DEFERRABLE | IMMEDIATE | USER NAME | EMP_PK
        EMPLOYEES | EMP_NAME | U | | | | ENABLED | NOT DEFERRABLE | IMMEDIATE | USER NAME | EMP_NAME_BOSS
        EMPLOYEES | EMP_BOSS | R | HR | EMP_PK | SET NULL | ENABLED | DEFERRABLE | DEFERRED | USER NAME | | NOT VALIDATED
        EMPLOYEES | SYS_C007412 | C | | | | ENABLED | NOT DEFERRABLE | IMMEDIATE | GENERATED NAME |
        EMPLOYEES | EMP_NAME_NN | C | | | | ENABLED | NOT DEFERRABLE | IMMEDIATE | USER NAME |
        EMPLOYEES | EMP_OFF | U | | | | DISABLED | DEFERRABLE | IMMEDIATE | USER NAME |
        EMPLOYEES | LONG_NAME | C | | | | DISABLED | NOT DEFERRABLE | IMMEDIATE | USER NAME |`,
    checks: 'SYS_C007412 | "NAME" IS NOT NULL\nEMP_NAME_NN | "NAME" IS NOT NULL\nLONG_NAME | length(name) > 1 -- as agreed',
    constraintColumns: "EMP_BOSS | BOSS\nEMP_NAME | NAME\nEMP_OFF | BOSS\nEMP_PK | ID",
    foreignTargets: "HR | EMP_PK | EMPLOYEES | ID",
    indexes:
        "EMP_NAME_IX | EMPLOYEES | FUNCTION-BASED NORMAL | NONUNIQUE | VISIBLE | NO\nEMP_PK | EMPLOYEES | NORMAL | UNIQUE | VISIBLE | NO\nEMP_NAME_BOSS | EMPLOYEES | NORMAL | NONUNIQUE | VISIBLE | NO",
    indexColumns:
        "EMP_NAME_IX | 1 | SYS_NC00006$ | ASC\nEMP_NAME_IX | 2 | SYS_NC00007$ | DESC\nEMP_PK | 1 | ID | ASC\nEMP_NAME_BOSS | 1 | NAME | ASC\nEMP_NAME_BOSS | 2 | BOSS | ASC",
    indexExpressions: 'EMP_NAME_IX | 1 | UPPER("NAME")\nEMP_NAME_IX | 2 | "BOSS"',
    views: "PEOPLE | N | CURRENT_USER | select name from employees -- all",
    materializedViews: "SUMS | SUMS | DEMAND | COMPLETE | Y | select 1 from dual",
    refreshes: "SUMS | sysdate + 1/24",
    source: "TAX | FUNCTION | function tax(a number) return number is begin return a; end;\nEMP_PKG | PACKAGE | package emp_pkg is end;\nEMP_PKG | PACKAGE BODY | package body emp_pkg is end;",
    parameters: "TAX | 0 | | OUT | NUMBER | N\nTAX | 1 | A | IN | NUMBER | Y",
    triggers: "EMP_BI | EMPLOYEES | DISABLED",
    sequences: "FREE | 1 | 999 | -5 | Y | N | 20",
    synonyms: "STAFF | HR | EMPLOYEES | FAR",
    comments: "EMPLOYEES | | who works here\nEMPLOYEES | NAME | in full",
    needs: "VIEW | PEOPLE | TABLE | EMPLOYEES",
});
