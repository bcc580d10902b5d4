/*
 * Checks the statements and warnings of planDesignerSave without a database. Fixture tables pass
 * through designOf, a case changes a clone of the design, and the resulting steps are compared as
 * text, including their order. A fake server gives fixed answers and records the counting queries,
 * and the editor's own script checker then has to accept both the steps and those queries. Smaller
 * tests replace the fake server to examine single rules for Oracle keys, MySQL times, type
 * conversions and renamed columns.
 */
import { expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { scriptMakers } from "../../language/scripts.ts";
import { describe as described, noOptions, type Index, type Table } from "../metaInfo/schemaModel.ts";
import { planDesignerSave } from "./designerSavePlan.ts";
import type { DesignColumn, TableDesign } from "./designTypes.ts";
import type { PlanServer } from "./planServer.ts";
import { designOf } from "./readDesign.ts";

/**
 * Builds a nullable column with no default and no comment. `more` is spread last, so it overrides
 * any of these. `was` isn't set here, so a design made without designOf has to pass it in `more`
 * to tie a column to its earlier name.
 */
const column = (name: string, type: string, more: Partial<DesignColumn> = {}): DesignColumn => ({
    name,
    type,
    nullable: true,
    value: { from: "nothing" },
    comment: "",
    options: noOptions,
    ...more,
});

/**
 * Makes one ascending part for each column name. An index on an expression passes an empty list
 * and replaces `parts` through `more`, because the expression must be marked with isExpression.
 */
const index = (name: string, role: Index["role"], columns: string[], more: Partial<Index> = {}): Index => ({
    name,
    named: true,
    role,
    parts: columns.map((part) => ({ column: part, isExpression: false, descending: false, options: noOptions })),
    options: noOptions,
    ...more,
});

/**
 * What the foreign keys of both fixtures share. An empty onUpdate means that no ON UPDATE clause
 * is expected in the statements.
 */
const foreignKey = { named: true, onDelete: "cascade", onUpdate: "", options: noOptions };

/**
 * Both tables have the same web of dependencies: a computed column and a check use the limit or
 * credit column, and an index and a foreign key use the group column. The cases rely on this to
 * see what is dropped and created again around a change. Tests share these objects, so they must
 * change copies.
 */
const tables: Record<"mssql" | "oracle", Table> = {
    mssql: {
        ...described("table", "dbo", "Customer", { comment: "who buys", options: { data_compression: "PAGE" } }),
        columns: [
            column("Id", "int", { nullable: false, value: { from: "identity", always: true, options: { seed: "10" } } }),
            column("Phone", "nvarchar(40)", { comment: "it's private" }),
            column("Fax", "nvarchar(40)", { value: { from: "default", expression: "('-')" } }),
            column("Limit", "decimal(9,2)", {
                nullable: false,
                value: { from: "default", expression: "((0))" },
                options: { "default constraint": "DF_Limit" },
            }),
            column("Twice", "decimal(10,2)", { value: { from: "expression", expression: "([Limit]*(2))", stored: true } }),
            column("Group", "tinyint"),
            column("Secret", "varchar(20)", { options: { "masked with": "default()", sparse: "", collate: "Latin1_General_BIN2" } }),
        ],
        indexes: [
            index("PK_Customer", "primary key", ["Id"]),
            index("UQ_Phone", "unique key", ["Phone"], { options: { fillfactor: "80" } }),
            index("IX_Group", "index", ["Group"], { options: { where: "([Group]>(1))" } }),
        ],
        foreignKeys: [
            { ...foreignKey, name: "FK_Group", columns: ["Group"], targetSchema: "dbo", targetTable: "PriceGroup", targetColumns: ["Id"] },
        ],
        checks: [{ name: "CK_Limit", named: true, expression: "([Limit]>=(0))", options: noOptions }],
    },
    oracle: {
        ...described("table", "SHOP", "CUSTOMER", { comment: "who buys", options: { partitioned: "" } }),
        columns: [
            column("ID", "NUMBER(10)", { nullable: false, value: { from: "identity", always: true, options: noOptions } }),
            column("PHONE", "VARCHAR2(40 CHAR)", { comment: "it's private" }),
            column("Fax", "VARCHAR2(40 CHAR)", { value: { from: "default", expression: "'-'" } }),
            column("CREDIT", "NUMBER(9,2)", { nullable: false, value: { from: "default", expression: "0" } }),
            column("TWICE", "NUMBER", { value: { from: "expression", expression: '"CREDIT"*2', stored: false } }),
            column("PRICE_GROUP", "NUMBER(3)"),
            column("SECRET", "VARCHAR2(20 CHAR)", { options: { invisible: "" } }),
        ],
        indexes: [
            index("PK_CUSTOMER", "primary key", ["ID"]),
            index("UQ_PHONE", "unique key", ["PHONE"]),
            index("IX_GROUP", "index", ["PRICE_GROUP"], { options: { invisible: "" } }),
            index("IX_TWICE", "index", ["TWICE"], { options: { partitioned: "" } }),
            index("IX_SECRET", "index", [], {
                parts: [{ column: 'UPPER("SECRET")', isExpression: true, descending: false, options: noOptions }],
            }),
        ],
        foreignKeys: [
            {
                ...foreignKey,
                name: "FK_GROUP",
                columns: ["PRICE_GROUP"],
                targetSchema: "SHOP",
                targetTable: "PRICE_GROUPS",
                targetColumns: ["ID"],
            },
        ],
        checks: [{ name: "CK_CREDIT", named: true, expression: "credit >= 0", options: { deferrable: "initially deferred" } }],
    },
};

/**
 * Collects the counting queries of the current case, so that their syntax can be checked too. The
 * loop over the cases must empty it before each plan.
 */
const counted: string[] = [];
/**
 * For these plans, the server is only asked for the name of a default's constraint, for foreign keys that refer to a unique key, for
 * statistics, and for the columns that divide a table into partitions.
 */
const server: PlanServer = {
    // The first matching fragment decides, so the order of these tests matters. The key's name is
    // looked for in the second parameter, ignoring case, which covers both UQ_Phone and UQ_PHONE.
    // Without parameters the compared text is `undefined`, which doesn't match. Any other question
    // gets no rows.
    ask: async ({ text, parameters }) =>
        text.includes("sys.stats ")
            ? [["tuned", "Limit"]]
            : text.includes("default_constraints")
              ? [["DF__Fax__1"]]
              : /^uq_phone$/i.test(String(parameters?.[1]))
                ? [["Calls", "FK_Calls"]]
                : text.includes("all_part_key_columns")
                  ? [["Fax"]]
                  : [],
    // Answers 318 to every query, so each condition that a plan counts shows up as a warning in
    // the expected text. A line without a warning therefore also proves that no count led to one
    // there.
    async count(query) {
        counted.push(query);
        return 318;
    },
};

/** Returns the errors that the editor would mark. */
async function marksIn(engine: EngineId, statements: readonly string[]): Promise<string[]> {
    // The statements are checked as one script, so the offsets of errors refer to this joined text
    // and not to a single statement.
    const script = statements.map((sql) => `${sql};`).join("\n");
    const reading = (await scriptMakers[engine]())(script).check();
    // The checker is a generator that hands over its errors as the return value. A for...of loop
    // would throw that value away, so next() is called by hand until `done`, and the values
    // yielded on the way are ignored.
    for (;;) {
        const { done, value } = reading.next();
        if (done) {
            // Shows up to 60 characters from where the error starts, so a failed test names the
            // place and not just the message.
            return value.errors.map(({ start, message }) => `${script.slice(start, start + 60)}: ${message}`);
        }
    }
}

/**
 * The second argument of `change` finds a column of the changed design by its current name. In
 * `statements`, each line is one step, followed by ` -- loses: ` and ` -- fails: ` where the step
 * has such a warning.
 */
type Case = [engine: "mssql" | "oracle", change: (design: TableDesign, column: (name: string) => DesignColumn) => void, statements: string];

/**
 * The first two cases change nothing and expect no statements. They would catch a fixture property
 * that is wrongly seen as different after designOf and completedDesign.
 */
const cases: Case[] = [
    ["mssql", () => {}, ""],
    ["oracle", () => {}, ""],
    [
        "mssql",
        (design, of) => {
            // SQL Server doesn't alter the type of a column that a check, a computed column or
            // created statistics use, so CK_Limit, Twice and `tuned` go first and return at the
            // end. The default constraint DF_Limit stays, as only the precision grows.
            of("Phone").name = "Telephone";
            of("Limit").type = "decimal(12,2)";
            // The fixture has no name for the default constraint of Fax. The plan has to ask the
            // server, which answers DF__Fax__1, and drop that constraint before the column.
            design.columns = design.columns.filter(({ name }) => name !== "Fax");
            design.columns.push(column("Email", "nvarchar(200)", { comment: "new" }));
        },
        `
            DROP STATISTICS dbo.Customer.tuned
            ALTER TABLE dbo.Customer DROP CONSTRAINT CK_Limit
            ALTER TABLE dbo.Customer DROP COLUMN Twice
            ALTER TABLE dbo.Customer DROP CONSTRAINT DF__Fax__1
            ALTER TABLE dbo.Customer DROP COLUMN Fax -- loses: Fax has values in 318 rows.
            EXEC sp_rename N'dbo.Customer.Phone', N'Telephone', N'COLUMN'
            ALTER TABLE dbo.Customer ALTER COLUMN [Limit] decimal(12,2) NOT NULL -- loses: 318 values of Limit would change when converted to decimal(12,2).
            ALTER TABLE dbo.Customer ADD Email nvarchar(200) NULL
            ALTER TABLE dbo.Customer ADD Twice AS ([Limit]*(2)) PERSISTED
            ALTER TABLE dbo.Customer ADD CONSTRAINT CK_Limit CHECK ([Limit]>=(0))
            EXEC sp_addextendedproperty @name = N'MS_Description', @value = N'new', @level0type = N'SCHEMA', @level0name = N'dbo', @level1type = N'TABLE', @level1name = N'Customer', @level2type = N'COLUMN', @level2name = N'Email'
            CREATE STATISTICS tuned ON dbo.Customer ([Limit])`,
    ],
    [
        "mssql",
        (design, of) => {
            // A computed column can't be altered in place here, so Twice is dropped and added
            // again. Without `stored`, the word PERSISTED disappears from its definition.
            Object.assign(of("Twice"), { value: { from: "expression", expression: "([Limit]*(3))", stored: false } });
            // Going from 40 to 80 characters loses nothing, so this step has no warning and
            // UQ_Phone stays. The emptied comment becomes sp_dropextendedproperty, whereas the
            // changed comment of the table is an update.
            Object.assign(of("Phone"), { type: "nvarchar(80)", comment: "" });
            // Even a change from NULL to NOT NULL takes IX_Group and FK_Group away for a while.
            // The count of 318 stands for rows without a value, which would make the statement
            // fail.
            Object.assign(of("Group"), { nullable: false });
            // The length stays at 40, but varchar can't hold every nvarchar character, hence the
            // warning about changed values. The default constraint has to go before the type
            // changes.
            Object.assign(of("Fax"), { type: "varchar(40)", value: { from: "nothing" }, comment: "old" });
            // Removing the mask and SPARSE takes a statement for each. The collation is the same
            // as before, so it causes no change of type.
            Object.assign(of("Secret"), { options: { collate: "Latin1_General_BIN2" } });
            // The table is renamed first, so all later statements must already say Client.
            design.name = "Client";
            design.comment = "who pays";
        },
        `
            EXEC sp_rename N'dbo.Customer', N'Client'
            ALTER TABLE dbo.Client DROP CONSTRAINT FK_Group
            DROP INDEX IX_Group ON dbo.Client
            ALTER TABLE dbo.Client DROP COLUMN Twice
            ALTER TABLE dbo.Client ALTER COLUMN Phone nvarchar(80) NULL
            ALTER TABLE dbo.Client DROP CONSTRAINT DF__Fax__1
            ALTER TABLE dbo.Client ALTER COLUMN Fax varchar(40) NULL -- loses: 318 values of Fax would change when converted to varchar(40).
            ALTER TABLE dbo.Client ALTER COLUMN [Group] tinyint NOT NULL -- fails: 318 rows have no value for Group. Enter the values first, or allow NULL.
            ALTER TABLE dbo.Client ALTER COLUMN Secret DROP SPARSE
            ALTER TABLE dbo.Client ALTER COLUMN Secret DROP MASKED
            ALTER TABLE dbo.Client ADD Twice AS ([Limit]*(3))
            CREATE INDEX IX_Group ON dbo.Client ([Group]) WHERE ([Group]>(1))
            ALTER TABLE dbo.Client ADD CONSTRAINT FK_Group FOREIGN KEY ([Group]) REFERENCES dbo.PriceGroup (Id) ON DELETE CASCADE
            EXEC sp_updateextendedproperty @name = N'MS_Description', @value = N'who pays', @level0type = N'SCHEMA', @level0name = N'dbo', @level1type = N'TABLE', @level1name = N'Client'
            EXEC sp_dropextendedproperty @name = N'MS_Description', @level0type = N'SCHEMA', @level0name = N'dbo', @level1type = N'TABLE', @level1name = N'Client', @level2type = N'COLUMN', @level2name = N'Phone'
            EXEC sp_addextendedproperty @name = N'MS_Description', @value = N'old', @level0type = N'SCHEMA', @level0name = N'dbo', @level1type = N'TABLE', @level1name = N'Client', @level2type = N'COLUMN', @level2name = N'Fax'`,
    ],
    [
        "mssql",
        (design, of) => {
            // The check and the computed column are gone from the design, so they are dropped
            // before Limit changes and not created again. The statistics do return, on the new
            // name Ceiling.
            design.checks = [];
            design.columns = design.columns.filter(({ name }) => name !== "Twice");
            // A type without its size is completed before the comparison: `decimal` becomes
            // decimal(18,0) and `varchar` becomes varchar(1). The rename comes first, so ALTER
            // COLUMN uses the new name, while the warning still uses Limit, the name that the
            // stored rows have.
            Object.assign(of("Limit"), { name: "Ceiling", type: "decimal" });
            // The mask stays in the design while type and collation change. The expected statement
            // therefore adds the mask again, but only if sys.masked_columns shows that it is no
            // longer there.
            of("Secret").options = { ...of("Secret").options, collate: "Thai_CI_AS" };
            of("Secret").type = "varchar";
        },
        `
            DROP STATISTICS dbo.Customer.tuned
            ALTER TABLE dbo.Customer DROP CONSTRAINT CK_Limit
            ALTER TABLE dbo.Customer DROP COLUMN Twice
            EXEC sp_rename N'dbo.Customer.[Limit]', N'Ceiling', N'COLUMN'
            ALTER TABLE dbo.Customer ALTER COLUMN Ceiling decimal(18,0) NOT NULL -- loses: 318 values of Limit would change when converted to decimal(18,0).
            ALTER TABLE dbo.Customer ALTER COLUMN Secret varchar(1) COLLATE Thai_CI_AS NULL -- loses: 318 values of Secret would lose letters. -- fails: 318 values of Secret don't fit into varchar(1).
            IF NOT EXISTS (SELECT 1 FROM sys.masked_columns WHERE object_id = OBJECT_ID(N'dbo.Customer') AND name = N'Secret' AND is_masked = 1) ALTER TABLE dbo.Customer ALTER COLUMN Secret ADD MASKED WITH (FUNCTION = 'default()')
            CREATE STATISTICS tuned ON dbo.Customer (Ceiling)`,
    ],
    [
        "mssql",
        (design, of) => {
            // The foreign key and the index are removed by the design itself, so they are dropped
            // ahead of the type change without returning. A tinyint goes up to 255, which needs
            // three characters and doesn't fit into char(2).
            design.foreignKeys = [];
            design.indexes = design.indexes.filter(({ name }) => name !== "IX_Group");
            of("Group").type = "char(2)";
        },
        `
            ALTER TABLE dbo.Customer DROP CONSTRAINT FK_Group
            DROP INDEX IX_Group ON dbo.Customer
            ALTER TABLE dbo.Customer ALTER COLUMN [Group] char(2) NULL -- loses: 318 values of Group would change when converted to char(2).`,
    ],
    [
        "mssql",
        (design) => {
            // Another table's foreign key depends on UQ_Phone. The plan still contains the
            // statement, but marks it as failing and names the table and the key to drop first.
            design.indexes = design.indexes.filter(({ name }) => name !== "UQ_Phone");
            // A table can have just one clustered index. IX_Order claims that place, so
            // PK_Customer is dropped and added again as NONCLUSTERED before the new indexes are
            // created. Adding the key also counts duplicates, which gives the failure with 318
            // values.
            design.indexes.push(
                index("IX_Store", "index", ["Group", "Limit"], { options: { using: "nonclustered columnstore" } }),
                index("IX_Order", "index", ["Group"], { options: { using: "clustered" } }),
            );
        },
        `
            ALTER TABLE dbo.Customer DROP CONSTRAINT PK_Customer
            ALTER TABLE dbo.Customer DROP CONSTRAINT UQ_Phone -- fails: Calls refers to this key. Drop its foreign key FK_Calls first, and create it again afterwards, with columns of the same type.
            ALTER TABLE dbo.Customer ADD CONSTRAINT PK_Customer PRIMARY KEY NONCLUSTERED (Id) -- fails: 318 values of Id occur in several rows.
            CREATE NONCLUSTERED COLUMNSTORE INDEX IX_Store ON dbo.Customer ([Group], [Limit])
            CREATE CLUSTERED INDEX IX_Order ON dbo.Customer ([Group])`,
    ],
    [
        "oracle",
        (design, of) => {
            // The new name has lower case letters, so Oracle needs quotes around it, as it does
            // for "Fax". Unquoted names are folded to upper case.
            of("PHONE").name = "Telephone";
            // TWICE is computed from CREDIT, so the column and its index IX_TWICE are dropped
            // before CREDIT is modified, and they return with the new expression. CK_CREDIT can
            // stay, unlike the check in the SQL Server case.
            of("CREDIT").type = "NUMBER(12,2)";
            design.columns = design.columns.filter(({ name }) => name !== "Fax");
            // A new column that is NOT NULL brings its own default for the existing rows, so no
            // failure is expected.
            design.columns.push(
                column("EMAIL", "VARCHAR2(200 CHAR)", { comment: "new", nullable: false, value: { from: "default", expression: "'-'" } }),
            );
            Object.assign(of("TWICE"), { value: { from: "expression", expression: '"CREDIT"*3', stored: false } });
            // A default applies to rows inserted later and doesn't fill the NULLs that are already
            // stored. The step therefore still warns about 318 rows, although the column gets the
            // default 1.
            Object.assign(of("PRICE_GROUP"), { nullable: false, value: { from: "default", expression: "1" } });
            Object.assign(of("SECRET"), { options: {} });
            Object.assign(of("ID"), { value: { from: "identity", always: false, options: { "on null": "" } } });
        },
        `
            DROP INDEX SHOP.IX_TWICE
            ALTER TABLE SHOP.CUSTOMER DROP COLUMN TWICE
            ALTER TABLE SHOP.CUSTOMER DROP COLUMN "Fax" -- loses: Fax has values in 318 rows.
            ALTER TABLE SHOP.CUSTOMER RENAME COLUMN PHONE TO "Telephone"
            ALTER TABLE SHOP.CUSTOMER MODIFY (ID GENERATED BY DEFAULT ON NULL AS IDENTITY)
            ALTER TABLE SHOP.CUSTOMER MODIFY (CREDIT NUMBER(12,2))
            ALTER TABLE SHOP.CUSTOMER MODIFY (PRICE_GROUP DEFAULT 1 NOT NULL) -- fails: 318 rows have no value for PRICE_GROUP. Enter the values first, or allow NULL.
            ALTER TABLE SHOP.CUSTOMER MODIFY (SECRET VISIBLE)
            ALTER TABLE SHOP.CUSTOMER ADD (EMAIL VARCHAR2(200 CHAR) DEFAULT '-' NOT NULL)
            ALTER TABLE SHOP.CUSTOMER ADD (TWICE NUMBER GENERATED ALWAYS AS ("CREDIT"*3) VIRTUAL)
            CREATE INDEX SHOP.IX_TWICE ON SHOP.CUSTOMER (TWICE) LOCAL
            COMMENT ON COLUMN SHOP.CUSTOMER.EMAIL IS 'new'`,
    ],
    [
        "oracle",
        (design) => {
            // Here, too, the new name of the table comes first and appears in every statement
            // after it.
            design.name = "CLIENT";
            design.comment = "";
            // Changing just the name of a key becomes RENAME CONSTRAINT, which keeps its index.
            // The entry is changed by position, so it must still be the second one in the fixture.
            design.indexes[1]!.name = "UQ_TELEPHONE";
            // This entry replaces IX_GROUP, which is dropped. The new index asks for partitions
            // but gets no LOCAL, because Oracle allows that for a unique index only if it contains
            // the partitioning column. The fake server names Fax as that column, and the index has
            // PRICE_GROUP and PHONE.
            design.indexes[2] = index("IX_BOTH", "unique index", ["PRICE_GROUP", "PHONE"], { options: { partitioned: "" } });
            // An action can't be altered in a foreign key, so the key is dropped early and added
            // again with ON DELETE SET NULL.
            design.foreignKeys[0]!.onDelete = "set null";
            design.checks = [];
        },
        `
            ALTER TABLE SHOP.CUSTOMER RENAME TO CLIENT
            ALTER TABLE SHOP.CLIENT DROP CONSTRAINT FK_GROUP
            ALTER TABLE SHOP.CLIENT DROP CONSTRAINT CK_CREDIT
            DROP INDEX SHOP.IX_GROUP
            ALTER TABLE SHOP.CLIENT RENAME CONSTRAINT UQ_PHONE TO UQ_TELEPHONE
            CREATE UNIQUE INDEX SHOP.IX_BOTH ON SHOP.CLIENT (PRICE_GROUP, PHONE) -- fails: 318 values of PRICE_GROUP and PHONE occur in several rows.
            ALTER TABLE SHOP.CLIENT ADD CONSTRAINT FK_GROUP FOREIGN KEY (PRICE_GROUP) REFERENCES SHOP.PRICE_GROUPS (ID) ON DELETE SET NULL
            COMMENT ON TABLE SHOP.CLIENT IS ''`,
    ],
    [
        "oracle",
        (design, of) => {
            // Oracle has no conversion from VARCHAR2 to CLOB in MODIFY, so the step is marked as
            // failing whatever the rows contain, and the message describes the way around it.
            of("PHONE").type = "CLOB";
            // NUMBER(3) has three digits before the point, and NUMBER(5,2) also leaves 5 - 2 = 3.
            // Every stored value fits, so there is no warning.
            of("PRICE_GROUP").type = "NUMBER(5,2)";
            // This key contains Fax, the partitioning column, so its index can be LOCAL. Fax
            // allowed NULL until now, so NOT NULL is set before the key is added, with a warning
            // about the rows without a value.
            design.indexes[0] = index("PK_CUSTOMER", "primary key", ["ID", "Fax"], { options: { partitioned: "" } });
            // IX_SECRET is built on UPPER("SECRET"), so it has to be dropped before the column's
            // length changes and is created again afterwards.
            of("SECRET").type = "VARCHAR2(90 CHAR)";
            // CREDIT itself doesn't change here, so the new expression can be set with MODIFY. The
            // column isn't dropped as in the case above, but its index still is.
            Object.assign(of("TWICE"), { value: { from: "expression", expression: '"CREDIT"*4', stored: false } });
            // Removes UQ_PHONE. It must run after the assignment to indexes[0], or at least not
            // shift that entry, because both use positions.
            design.indexes.splice(1, 1);
        },
        `
            ALTER TABLE SHOP.CUSTOMER DROP PRIMARY KEY DROP INDEX
            ALTER TABLE SHOP.CUSTOMER DROP UNIQUE (PHONE) DROP INDEX -- fails: Calls refers to this key. Drop its foreign key FK_Calls first, and create it again afterwards, with columns of the same type.
            DROP INDEX SHOP.IX_SECRET
            DROP INDEX SHOP.IX_TWICE
            ALTER TABLE SHOP.CUSTOMER MODIFY (PHONE CLOB) -- fails: Oracle can't change PHONE from VARCHAR2(40 CHAR) to CLOB. Add a new column, copy the values with UPDATE, and drop the old one.
            ALTER TABLE SHOP.CUSTOMER MODIFY ("Fax" NOT NULL) -- fails: 318 rows have no value for Fax. Enter the values first, or allow NULL.
            ALTER TABLE SHOP.CUSTOMER MODIFY (TWICE GENERATED ALWAYS AS ("CREDIT"*4) VIRTUAL)
            ALTER TABLE SHOP.CUSTOMER MODIFY (PRICE_GROUP NUMBER(5,2))
            ALTER TABLE SHOP.CUSTOMER MODIFY (SECRET VARCHAR2(90 CHAR))
            ALTER TABLE SHOP.CUSTOMER ADD CONSTRAINT PK_CUSTOMER PRIMARY KEY (ID, "Fax") USING INDEX LOCAL -- fails: 318 values of ID and Fax occur in several rows.
            CREATE INDEX SHOP.IX_SECRET ON SHOP.CUSTOMER (UPPER("SECRET"))
            CREATE INDEX SHOP.IX_TWICE ON SHOP.CUSTOMER (TWICE) LOCAL`,
    ],
    [
        "oracle",
        (_, of) => {
            // Oracle can't turn a stored column into a virtual one, so CREDIT is dropped with its
            // values and added again. The check goes before it and returns last, still deferrable.
            Object.assign(of("CREDIT"), { nullable: true, value: { from: "expression", expression: '"ID"*5', stored: false } });
            // The new expression no longer uses CREDIT, but the old one does. TWICE must therefore
            // be dropped before CREDIT, and a plan that looked at the new expression alone would
            // get the order wrong.
            Object.assign(of("TWICE"), { value: { from: "expression", expression: '"ID"*10', stored: false } });
        },
        `
            ALTER TABLE SHOP.CUSTOMER DROP CONSTRAINT CK_CREDIT
            DROP INDEX SHOP.IX_TWICE
            ALTER TABLE SHOP.CUSTOMER DROP COLUMN TWICE
            ALTER TABLE SHOP.CUSTOMER DROP COLUMN CREDIT -- loses: CREDIT has values in 318 rows.
            ALTER TABLE SHOP.CUSTOMER ADD (CREDIT NUMBER(9,2) GENERATED ALWAYS AS ("ID"*5) VIRTUAL)
            ALTER TABLE SHOP.CUSTOMER ADD (TWICE NUMBER GENERATED ALWAYS AS ("ID"*10) VIRTUAL)
            CREATE INDEX SHOP.IX_TWICE ON SHOP.CUSTOMER (TWICE) LOCAL
            ALTER TABLE SHOP.CUSTOMER ADD CONSTRAINT CK_CREDIT CHECK (credit >= 0) DEFERRABLE INITIALLY DEFERRED`,
    ],
];

// Dropping a primary key also ends the NOT NULL that came with it, while a separate check stays.
// With NOT NULL designed and no such check, it has to be set again. With NULL designed and the
// check present, it has to be lifted. In the other two rows the drop is enough.
test.each([
    [false, "", "MODIFY (CREDIT NOT NULL)"],
    [false, '"CREDIT" IS NOT NULL', undefined],
    [true, "", undefined],
    [true, '"CREDIT" IS NOT NULL', "MODIFY (CREDIT NULL)"],
])("without its primary key, Oracle's column allows NULL (%s) as designed, if it has the check %j", async (nullable, check, change) => {
    // CREDIT is the key's column here, in place of ID. The later design is a clone, so setting its
    // `nullable` leaves `before` as it was.
    const before = designOf({ ...tables.oracle, indexes: [index("PK", "primary key", ["CREDIT"])] });
    const after = structuredClone({ ...before, indexes: [] });
    after.columns.find(({ name }) => name === "CREDIT")!.nullable = nullable;
    // Every question gets the same single value, either the text of the check or an empty string.
    const steps = await planDesignerSave("oracle", before, after, { ...server, ask: async () => [[check]] });
    const wanted = ["DROP PRIMARY KEY DROP INDEX", ...(change ? [change] : [])];
    expect(steps.map(({ sql }) => sql)).toEqual(wanted.map((clause) => `ALTER TABLE SHOP.CUSTOMER ${clause}`));
});

// The second value is the index that enforces the key. Where it is the key's own index, it goes
// with the key. Where it is IX, the key is dropped by its name, and IX stays because the design
// still has it.
test.each([
    ["PK", "DROP PRIMARY KEY DROP INDEX"],
    ["IX", "DROP CONSTRAINT PK"],
])("Oracle's key is dropped with its index, unless that is a wider one: %s", async (used, change) => {
    // It starts with the key's column ID, so Oracle can use it to enforce the key although it also
    // contains PHONE.
    const wider = index("IX", "index", ["ID", "PHONE"]);
    const before = designOf({ ...tables.oracle, indexes: [index("PK", "primary key", ["ID"]), wider] });
    // Only the question about c.index_name gets a row, which pairs the constraint with the index
    // it uses.
    const ask = async ({ text }: { text: string }) => (text.includes("c.index_name") ? [["PK", used]] : []);
    const [first] = await planDesignerSave("oracle", before, { ...before, indexes: [wider] }, { ...server, ask });
    expect(first!.sql).toBe(`ALTER TABLE SHOP.CUSTOMER ${change}`);
});

test("the statements for SQL Server and Oracle", async () => {
    for (const [engine, change, statements] of cases) {
        // Emptied in place, because the fake server holds on to this same array.
        counted.length = 0;
        const before = designOf(tables[engine]);
        const after = structuredClone(before);
        // A name that isn't found gives undefined, and the case then throws when it sets a
        // property. After a case has renamed a column, it must look for the new name.
        change(after, (name) => after.columns.find((other) => other.name === name)!);
        const steps = await planDesignerSave(engine, before, after, server);
        // A step without a warning has undefined in that place, which the filter removes before
        // the parts are joined.
        const written = steps.map(({ sql, loses, fails }) => [sql, loses && `loses: ${loses}`, fails && `fails: ${fails}`]);
        // The indentation in the template strings is for reading only and is stripped from each
        // line. A design without changes gives an empty list, which joins to the same empty text
        // as the trimmed expectation.
        expect(written.map((step) => step.filter(Boolean).join(" -- ")).join("\n")).toBe(statements.trim().replaceAll(/^ +/gm, ""));
        // The counting queries go through the same check, since a mistake in one of them wouldn't
        // show in the steps.
        expect(await marksIn(engine, [...steps.map(({ sql }) => sql), ...counted])).toEqual([]);
    }
    // Without an earlier design, the whole fixture is created. The text isn't compared here, but
    // it has to start with CREATE TABLE and pass the checker.
    for (const engine of ["mssql", "oracle"] as const) {
        const steps = await planDesignerSave(engine, undefined, designOf(tables[engine]), server);
        expect(steps[0]!.sql).toContain("CREATE TABLE");
        expect(
            await marksIn(
                engine,
                steps.map(({ sql }) => sql),
            ),
        ).toEqual([]);
    }
});

/**
 * Uses one expression both as the default and for ON UPDATE, so one design tests both places.
 * `was` equals the name, which makes two of these designs the same column with another type.
 */
const changedAt = (type: string, expression: string): TableDesign => ({
    ...described("table", "", "t"),
    columns: [column("changed", type, { was: "changed", value: { from: "default", expression }, options: { "on update": expression } })],
    indexes: [],
    foreignKeys: [],
    checks: [],
});

test("in MySQL, the current time as a default has as many digits as the column", async () => {
    // A count of undefined stands for an unknown number of rows.
    const server: PlanServer = { ask: async () => [], count: async () => undefined };
    const before = changedAt("datetime", "CURRENT_TIMESTAMP");
    // MySQL rejects a default whose number of digits differs from the column's. CURRENT_TIMESTAMP
    // on datetime(3) must therefore become CURRENT_TIMESTAMP(3) in both clauses.
    const [step] = await planDesignerSave("mysql", before, changedAt("datetime(3)", "CURRENT_TIMESTAMP"), server);
    expect(step!.sql).toContain("datetime(3) NULL DEFAULT CURRENT_TIMESTAMP(3) ON UPDATE CURRENT_TIMESTAMP(3)");
    // The opposite direction, in a new table: timestamp without a number has no fraction, so
    // now(6) loses its digits.
    const [other] = await planDesignerSave("mysql", undefined, changedAt("timestamp", "now(6)"), server);
    expect(other!.sql).toContain("timestamp NULL DEFAULT now() ON UPDATE now()");
});

test("in MySQL, all rows are rewritten when a time gets more digits, and a type without a number of digits cuts fractions", async () => {
    const server: PlanServer = { ask: async () => [], count: async () => 2 };
    const [short, long] = [changedAt("timestamp", "now()"), changedAt("timestamp(3)", "now(3)")];
    // From three digits to none, fractions are cut, and the count of 2 appears in the warning.
    const [step] = await planDesignerSave("mysql", long, short, server);
    expect(step!.loses).toBe("2 values of changed would change when converted to timestamp.");
    // From none to three, no value changes, so there is no loss. The step still has a cost,
    // because every row has to be written again in the longer format.
    const [other] = await planDesignerSave("mysql", short, long, { ...server, count: async () => 0 });
    expect(other!.costs).toContain("All rows are rewritten");
    expect(other!.loses).toBeUndefined();
});

/**
 * A table with a single column, so each question and warning of a plan comes from its change of
 * type.
 */
const withType = (type: string): TableDesign => ({
    ...described("table", "", "t"),
    columns: [column("V", type, { was: "V" })],
    indexes: [],
    foreignKeys: [],
    checks: [],
});

// The last value is a fragment that the counting query must contain. It is undefined where the new
// type holds every old value: RAW(32) has room for all of RAW(16), so no warning may appear.
test.each([
    ["mssql", "int", "datetime", "IS NOT NULL"],
    ["mssql", "time(0)", "datetime2(0)", "IS NOT NULL"],
    ["mssql", "varbinary(8)", "varchar(4)", "TRY_CAST"],
    ["mssql", "numeric(9,2)", "varchar(4)", "LEN("],
    ["oracle", "VARCHAR2(9 CHAR)", "CHAR(9 CHAR)", "CAST(V AS CHAR(9 CHAR)) <> V"],
    ["oracle", "INTEGER", "NUMBER", undefined],
    ["oracle", "RAW(16)", "RAW(32)", undefined],
] as const)("%s: %s becomes %s", async (engine, from, to, condition) => {
    const queries: string[] = [];
    // push returns the new length, so the first count is 1 and later ones are higher. Any query
    // therefore finds rows and has to lead to a warning.
    const asking: PlanServer = { ask: async () => [], count: async (query) => queries.push(query) };
    const steps = await planDesignerSave(engine, withType(from), withType(to), asking);
    // Every text contains an empty string, so without a condition this line always passes and the
    // next one does the checking.
    expect(queries.join("\n")).toContain(condition ?? "");
    expect(steps.some(({ loses, fails }) => loses ?? fails)).toBe(condition !== undefined);
    expect(await marksIn(engine, queries)).toEqual([]);
});

/**
 * `price` is the column's name in this version of the design, while `was` ties it to the stored
 * column. The expressions say `price` in both versions, so the plan has to put the new name into
 * them itself.
 */
const items = (price: string): TableDesign => ({
    ...described("table", "", "items"),
    columns: [
        column(price, "int", { was: "price" }),
        column("gross", "int", { was: "gross", value: { from: "expression", expression: "(`price` * 2)", stored: false } }),
    ],
    indexes: [
        index("by_gross", "index", ["gross"]),
        index("by_half", "index", [], { parts: [{ column: "(`price` / 2)", isExpression: true, descending: false, options: noOptions }] }),
    ],
    foreignKeys: [],
    checks: [{ name: "positive", named: true, expression: "(`price` > 0)", options: noOptions }],
});

/**
 * The answer to every question is the version, which is what tells MariaDB from MySQL here. Runs
 * of white space become one space, so the layout of the statement doesn't matter.
 */
async function renamingOn(version: string): Promise<string[]> {
    const server: PlanServer = { ask: async () => [[version]], count: async () => undefined };
    return (await planDesignerSave("mysql", items("price"), items("cost"), server)).map(({ sql }) => sql.replaceAll(/\s+/g, " "));
}

test("MySQL only renames a column if checks and computed columns that use it are recreated", async () => {
    // MariaDB adapts the expressions itself, so the rename stands alone.
    expect(await renamingOn("10.11.6-MariaDB")).toEqual(["ALTER TABLE items RENAME COLUMN price TO cost"]);
    // MySQL refuses to rename a column that a check, a generated column or an expression index
    // uses. They are dropped and added with `cost` in the same ALTER TABLE, and by_gross goes
    // along because its column does.
    expect(await renamingOn("8.0.36")).toEqual([
        `ALTER TABLE items DROP CONSTRAINT positive, DROP INDEX by_half, DROP INDEX by_gross, DROP COLUMN gross, RENAME COLUMN price TO cost, ${"ADD COLUMN gross int GENERATED ALWAYS AS (`cost` * 2) VIRTUAL, ADD KEY by_half ((`cost` / 2)), ADD KEY by_gross (gross), ADD CONSTRAINT positive CHECK (`cost` > 0)"}`,
    ]);
});
