/*
 * Supplies what the random comparison needs for MariaDB and MySQL: a schema to start from,
 * statements that change it, and a way to describe the result. Each kind of change pairs a catalog
 * query with functions that put the names it finds into a statement. The names are quoted by the
 * server already, so the functions insert them as they are. `describe` lists the objects of a
 * database, asks for the `SHOW CREATE` text of each, and removes what may differ between two equal
 * databases. Both servers share most of the changes and the whole description.
 */
import type { AskRows } from "../../../backend/catalogQuery.ts";
import type { EngineChanges } from "./engineChanges.ts";

/**
 * Each statement has to stay on one line, because the caller splits the text at line breaks. Their
 * order matters too: `ticket` comes before the default in `orders` that uses it, tables before
 * those that refer to them, and `customer_orders` before the view built on it. The rows at the end
 * make some changes fail that an empty table would accept. Both rows of `item` have 1 in `no`, for
 * example, so a unique key on that column is refused.
 */
const mariadbSchema = String.raw`
create sequence ticket start 100;
create table customer (id int auto_increment primary key, name varchar(50) not null unique, mail varchar(200) check (mail like '%@%'), mood enum('sad','ok','happy') default 'ok', home point, notes text, changed timestamp not null default current_timestamp on update current_timestamp, key (mood), fulltext key words (notes)) comment='who buys';
create table person (id int unsigned auto_increment primary key, level enum('a','b') not null default 'a', boss int unsigned, salary decimal(10,2) default 0, constraint chief foreign key (boss) references person (id) on delete set null);
create table orders (id bigint auto_increment primary key, customer int not null, handled_by int unsigned, net decimal(10,2) not null, gross decimal(12,2) as (net * 1.2) stored, half double as (net / 2), state set('x','y') default 'x', placed date not null default curdate(), code bigint default nextval(ticket), constraint positive check (net >= 0), foreign key (customer) references customer (id) on delete cascade, foreign key (handled_by) references person (id), key (placed desc, state));
create table item (orders bigint not null, no int not null, product varchar(99) character set latin1 not null, price decimal(10,2), primary key (orders, no), constraint of_order foreign key (orders) references orders (id) on delete cascade on update cascade) engine=InnoDB default charset=latin1;
create table payment (id int, paid date not null, amount decimal(8,2), primary key (id, paid)) partition by range (year(paid)) (partition p25 values less than (2026), partition p26 values less than (2027), partition rest values less than maxvalue);
create table log (at datetime(3) default now(3), what varchar(30), key (what(10))) engine=Aria;
create table old_log (at datetime, what varchar(30)) engine=MyISAM;
create view customer_orders as select c.id, c.name, c.mood, count(*) n, sum(o.net) net from customer c left join orders o on o.customer = c.id group by c.id;
create view good_customers as select id, name from customer_orders where mood = 'happy' and n > 0;
create view items as select i.*, o.placed from item i join orders o on o.id = i.orders;
create function tax(net decimal(10,2)) returns decimal(10,2) deterministic return net * 0.2;
create procedure close_day(day date) begin update orders set state = 'y' where placed = day; end;
create trigger touch before update on customer for each row begin set new.changed = now(); end;
create trigger log_it after insert on orders for each row insert into log (what) values ('order');
create event clean on schedule every 1 day do delete from log;
create view taxed as select id, tax(net) tax from orders;
insert into customer (name, mail) values ('Ada', 'a@b'), ('Ben', null);
insert into person (salary) values (5), (6);
insert into orders (customer, handled_by, net) values (1, 1, 10), (2, 2, 20);
insert into item values (1, 1, 'x', 2), (2, 1, 'y', 3);`;

/**
 * The setting around `no_key` makes MySQL add an invisible primary key to a table that has none,
 * and switching it off again limits this to that one table. It belongs to the session, so these
 * lines only work if they run over the same connection, one after another. As in the schema for
 * MariaDB, each statement is on a line of its own and follows the objects that it uses.
 */
const mysqlSchema = String.raw`
create table customer (id int auto_increment primary key, name varchar(50) not null unique, mail varchar(200), mood enum('sad','ok','happy') default 'ok', home point srid 4326, notes text, tags json default (json_array()), changed timestamp not null default current_timestamp on update current_timestamp, check (mail like '%@%' and mail <> 'Größe'), key (mood), key by_mail ((lower(mail))), key tagged ((cast(tags->'$[*]' as unsigned array))), fulltext key words (notes), fulltext key signs (notes) with parser ngram) comment='who buys';
create table person (id int unsigned auto_increment primary key, level enum('a','b') not null default 'a', boss int unsigned, salary decimal(10,2) default 0, token binary(8) not null default x'00ff000000000000', code binary(16) default (uuid_to_bin(uuid())), constraint chief foreign key (boss) references person (id) on delete set null, constraint paid check (salary >= 0) not enforced);
create table orders (id bigint auto_increment primary key, customer int not null, handled_by int unsigned, net decimal(10,2) not null, gross decimal(12,2) as (net * 1.2) stored, half double as (net / 2) not null, state set('x','y') default 'x', placed date not null default (curdate()), secret int default 5 invisible, constraint positive check (net >= 0), foreign key (customer) references customer (id) on delete cascade, foreign key (handled_by) references person (id), key (placed desc, state), key unused (net) invisible);
create table item (orders bigint not null, no int not null, product varchar(99) character set latin1 not null, price decimal(10,2), primary key (orders, no), constraint of_order foreign key (orders) references orders (id) on delete cascade on update cascade) engine=InnoDB default charset=latin1;
create table payment (id int, paid date not null, amount decimal(8,2), primary key (id, paid)) partition by range (year(paid)) subpartition by hash (id) subpartitions 2 (partition p25 values less than (2026), partition p26 values less than (2027), partition rest values less than maxvalue);
create table log (at datetime(3) default now(3), what varchar(30), key (what(10)));
create table old_log (at datetime, what varchar(30)) engine=MyISAM;
create table fast (id int, what varchar(30), key (id)) engine=MEMORY;
set sql_generate_invisible_primary_key = on;
create table no_key (at datetime, what varchar(30), near vector(3));
set sql_generate_invisible_primary_key = off;
create view customer_orders as select c.id, c.name, c.mood, count(*) n, sum(o.net) net from customer c left join orders o on o.customer = c.id group by c.id;
create view good_customers as select id, name from customer_orders where mood = 'happy' and n > 0;
create view items as select i.*, o.placed from item i join orders o on o.id = i.orders;
create function tax(net decimal(10,2)) returns decimal(10,2) deterministic return net * 0.2;
create procedure close_day(day date) begin update orders set state = 'y' where placed = day; end;
create trigger touch before update on customer for each row begin set new.changed = now(); end;
create trigger log_it after insert on orders for each row insert into log (what) values ('order');
create event clean on schedule every 1 day do delete from log;
create view taxed as select id, tax(net) tax from orders;
insert into customer (name, mail) values ('Ada', 'a@b'), ('Ben', null);
insert into person (salary) values (5), (6);
insert into orders (customer, handled_by, net) values (1, 1, 10), (2, 2, 20);
insert into item values (1, 1, 'x', 2), (2, 1, 'y', 3);`;

/**
 * Returns an SQL expression, not a quoted name: `name` is a column of the catalog, and the server
 * does the quoting for each row. Backticks inside a name are doubled, so that a table called a`b
 * is still one identifier when a change inserts it into a statement.
 */
const quoted = (name: string): string => `concat('\`', replace(${name}, '\`', '\`\`'), '\`')`;
/**
 * The catalog covers all databases of the server, and this limits a query to the one the session
 * is in. `own("routine")` becomes `routine_schema = database()`, so `kind` has to be the prefix of
 * such a column.
 */
const own = (kind: string): string => `${kind}_schema = database()`;
/**
 * Views and sequences are listed in the same catalog table, and the condition on `table_type`
 * keeps them out. The sorting is needed for a seed to lead to the same table again.
 */
const tables = `select ${quoted("table_name")} from information_schema.tables where ${own("table")} and table_type = 'BASE TABLE' order by 1`;
/**
 * Each row has the quoted table, the quoted column and the full type, such as `varchar(50)` or
 * `enum('a','b')`. Functions that take only two parameters ignore the type. `condition` is added
 * to the others with `and`, so one that contains an `or` at its top level would need parentheses.
 */
const columns = (condition = "true"): string => `
    select ${quoted("table_name")}, ${quoted("column_name")}, column_type
    from information_schema.columns join information_schema.tables using (table_schema, table_name)
    where ${own("table")} and table_type = 'BASE TABLE' and ${condition}
    order by 1, 2`;
/**
 * `modify` replaces the whole definition of a column, so with just a type it would also take away
 * an expression, `auto_increment` or `on update`. Columns with any of these are left out: `gross`
 * in `orders` has an expression and `changed` in `customer` has something in `extra`, while `name`
 * in `customer` passes. `coalesce` is there because MariaDB has null for a column without an
 * expression, where MySQL has an empty string.
 */
const isPlain = "coalesce(generation_expression, '') = '' and extra = ''";

/** Only MySQL accepts these. */
const mysqlKinds: EngineChanges["kinds"] = [
    {
        of: tables,
        by: [
            (table) => `alter table ${table} engine = MyISAM`,
            (table) => `alter table ${table} add place point not null srid 4326, add spatial index (place)`,
            (table) =>
                `alter table ${table} add doc json default (json_object('Größe', 1)), add index ((cast(doc->'$.ids' as unsigned array)))`,
            (table) => `alter table ${table} partition by key () partitions 3`,
        ],
    },
    {
        of: columns(),
        by: [
            (table, column) => `alter table ${table} alter ${column} set invisible`,
            (table, column) => `alter table ${table} alter ${column} set visible`,
            (table, column) => `create index new_index on ${table} ((concat(${column}, 'it''s ä')))`,
            (table, column) => `alter table ${table} add computed varchar(300) as (concat(${column}, 'it''s \\\\ ä')) stored not null`,
        ],
    },
    {
        of: columns(`${isPlain} and data_type in ('varchar', 'text')`),
        by: [(table, column) => `alter table ${table} add fulltext index new_words (${column}) with parser ngram`],
    },
    {
        of: `select distinct ${quoted("table_name")}, ${quoted("index_name")} from information_schema.statistics where ${own("table")} order by 1, 2`,
        by: [
            (table, index) => `alter table ${table} alter index ${index} invisible`,
            (table, index) => `alter table ${table} alter index ${index} visible`,
        ],
    },
    {
        of: `select ${quoted("table_name")}, ${quoted("constraint_name")} from information_schema.table_constraints where ${own("table")} and constraint_type = 'CHECK' order by 1, 2`,
        by: [
            (table, check) => `alter table ${table} alter check ${check} not enforced`,
            (table, check) => `alter table ${table} alter check ${check} enforced`,
        ],
    },
];

/**
 * Both servers get these, although MySQL doesn't know some of them, such as system versioning or
 * sequences. It refuses those, and the try isn't counted. Fixed names like `new_index` can't
 * collide with an earlier change, because each try starts with new databases. Inserting the new
 * enum value at the first parenthesis turns `enum('a','b')` into `enum('brand new','a','b')`,
 * which also moves the existing values back by one. The last kind has a constant row, so that
 * changes which need no existing object can be picked as well.
 */
const kinds: EngineChanges["kinds"] = [
    {
        of: tables,
        by: [
            (table) => `alter table ${table} add extra int default 5 first`,
            (table) => `alter table ${table} add \`Note x\` varchar(40) not null default 'it''s'`,
            (table) => `rename table ${table} to renamed_table`,
            (table) => `drop table ${table}`,
            (table) => `create table brand_new like ${table}`,
            (table) => `alter table ${table} comment = 'it''s new'`,
            (table) => `alter table ${table} engine = Aria`,
            (table) => `alter table ${table} row_format = compressed`,
            (table) => `alter table ${table} convert to character set utf8mb4 collate utf8mb4_bin`,
            (table) => `alter table ${table} add system versioning`,
            (table) => `alter table ${table} remove partitioning`,
            (table) => `create view new_view as select *, 'x' as added from ${table}`,
            (table) => `create trigger new_trigger after update on ${table} for each row set @x = 'it''s'`,
        ],
    },
    {
        of: columns(),
        by: [
            (table, column) => `alter table ${table} drop column ${column}`,
            (table, column) => `alter table ${table} rename column ${column} to renamed_column`,
            (table, column) => `alter table ${table} alter ${column} drop default`,
            (table, column) => `alter table ${table} add check (${column} is not null or 1 = 1)`,
            (table, column) => `create index new_index on ${table} (${column} desc)`,
            (table, column) => `alter table ${table} add unique (${column})`,
        ],
    },
    {
        of: columns(isPlain),
        by: [
            (table, column, type) => `alter table ${table} modify ${column} ${type} null comment 'new'`,
            (table, column, type) => `alter table ${table} modify ${column} ${type} not null`,
            (table, column, type) => `alter table ${table} modify ${column} ${type} first`,
        ],
    },
    {
        of: columns(`${isPlain} and data_type = 'int'`),
        by: [
            (table, column) => `alter table ${table} modify ${column} bigint`,
            (table, column) => `alter table ${table} alter ${column} set default 7`,
            (table, column) => `alter table ${table} add foreign key (${column}) references customer (id) on delete cascade`,
        ],
    },
    {
        of: columns(`${isPlain} and data_type = 'varchar'`),
        by: [
            (table, column) => `alter table ${table} modify ${column} varchar(199)`,
            (table, column) => `alter table ${table} modify ${column} text character set latin1`,
            (table, column) => `create index new_index on ${table} (${column}(7))`,
        ],
    },
    {
        of: columns("data_type in ('enum', 'set')"),
        by: [(table, column, type) => `alter table ${table} modify ${column} ${type!.replace("(", "('brand new',")}`],
    },
    {
        of: `select distinct ${quoted("table_name")}, ${quoted("index_name")} from information_schema.statistics where ${own("table")} order by 1, 2`,
        by: [
            (table, index) => `alter table ${table} drop index ${index}`,
            (table, index) => `alter table ${table} rename index ${index} to renamed_index`,
            (table, index) => `alter table ${table} alter index ${index} ignored`,
        ],
    },
    {
        of: `select ${quoted("table_name")}, ${quoted("constraint_name")} from information_schema.table_constraints where ${own("table")} order by 1, 2`,
        by: [(table, constraint) => `alter table ${table} drop constraint ${constraint}`],
    },
    {
        of: `select ${quoted("table_name")} from information_schema.views where ${own("table")} order by 1`,
        by: [(view) => `drop view ${view}`, (view) => `create or replace view ${view} as select id, 1 as added from customer`],
    },
    {
        of: `select routine_type, ${quoted("routine_name")} from information_schema.routines where ${own("routine")} order by 1, 2`,
        by: [
            (type, routine) => `drop ${type} ${routine}`,
            (type, routine) => `alter ${type} ${routine} sql security invoker comment 'new'`,
        ],
    },
    {
        of: `select ${quoted("trigger_name")} from information_schema.triggers where ${own("trigger")} order by 1`,
        by: [(trigger) => `drop trigger ${trigger}`],
    },
    {
        of: "select 'ticket'",
        by: [
            (sequence) => `alter sequence ${sequence} increment 5 cache 7 cycle`,
            () => "create sequence brand_new start 5",
            () => "create event brand_new on schedule every 2 hour do select 1",
            () => "create procedure brand_new(in a int, out b int) set b = a",
        ],
    },
];

/** The column of `SHOW CREATE` with the text, for each kind of object in the catalog. */
const textColumns: Record<string, number> = { TABLE: 1, VIEW: 1, SEQUENCE: 1, FUNCTION: 2, PROCEDURE: 2, TRIGGER: 2, EVENT: 3 };
/**
 * The first column is put behind `show create` and also looks up the place of the text in
 * `textColumns`, so a kind added here needs an entry there. Everything that isn't a view or a
 * sequence becomes TABLE, including MariaDB's system-versioned tables, which have a `table_type`
 * of their own. No order is given, since the caller only checks whether each part occurs on the
 * other side.
 */
const everything = `
    select if(table_type in ('VIEW', 'SEQUENCE'), table_type, 'TABLE'), ${quoted("table_name")} from information_schema.tables where ${own("table")}
    union all select routine_type, ${quoted("routine_name")} from information_schema.routines where ${own("routine")}
    union all select 'TRIGGER', ${quoted("trigger_name")} from information_schema.triggers where ${own("trigger")}
    union all select 'EVENT', ${quoted("event_name")} from information_schema.events where ${own("event")}`;

/**
 * Matches an indented line that starts with a key or constraint. The line of a column starts with
 * a backtick after the spaces, so a column whose name is `KEY` isn't mistaken for one.
 */
const isKey = (line: string): boolean => /^ +(?:(?:UNIQUE |FULLTEXT |SPATIAL |PRIMARY )?KEY|CONSTRAINT) /.test(line);

/** Keys and constraints are listed in the order in which they were created. */
function withoutOrder(text: string): string {
    // The last line of the list has no comma, so the commas have to go before sorting, or the same
    // key would differ by its place. Columns keep their order, because that is a real difference:
    // a change with `first` has to show. The sorted keys end up behind the closing parenthesis,
    // which makes the result fit for comparing but not for running.
    const lines = text.split("\n").map((line) => line.replace(/,$/, ""));
    return [...lines.filter((line) => !isKey(line)), ...lines.filter(isKey).toSorted()].join("\n");
}

/** MySQL remembers whether a column's collation was written or comes from the table. */
function withoutDefaults(text: string): string {
    // Reads the table's own character set and collation from its options. Where only
    // `CHARSET=latin1` is given, the collation becomes `latin1_swedish_ci`, the default of latin1.
    // For a character set with another default, the name made up this way matches nothing, and the
    // text keeps its collations.
    const [, characterSet, collation = `${characterSet}_swedish_ci`] = / CHARSET=(\w+)(?: COLLATE=(\w+))?/.exec(text) ?? [];
    // The character set has to go first, since it is recognized by the `COLLATE` behind it. It is
    // redundant there, as the collation's name includes it. In a latin1 table, `varchar(99)
    // CHARACTER SET latin1 COLLATE latin1_swedish_ci` is reduced to `varchar(99)`, while a column
    // with another collation keeps that. The table's own option is written with an equals sign and
    // isn't touched.
    return text.replaceAll(/ CHARACTER SET \w+(?= COLLATE )/g, "").replaceAll(new RegExp(` COLLATE ${collation}\\b`, "g"), "");
}

/**
 * `name` is needed only to remove it from the texts. The objects come from the database that the
 * session of `ask` is in, so the two have to belong together.
 */
async function describe(name: string, ask: AskRows): Promise<string[]> {
    const parts: string[] = [];
    for (const [kind, path] of (await ask({ text: everything })) as string[][]) {
        const [row] = await ask({ text: `show create ${kind} ${path}` });
        // The place of the text depends on the kind: for a table it follows the name, for a
        // routine the SQL mode comes in between, and for an event the time zone too. The databases
        // have different names, so a view would differ just by `one` or `other` in front of its
        // tables. The table's next number depends on its rows, not its structure. The pattern asks
        // for an equals sign and digits, so the `AUTO_INCREMENT` of a column stays.
        const text = String(row![textColumns[kind!]!])
            .replaceAll(`\`${name}\`.`, "")
            .replace(/ AUTO_INCREMENT=\d+/, "")
            // An event starts when it is created.
            .replace(/ STARTS '[^']*'/, "");
        // Only the text of a table has key lines and options for the whole table. The other kinds
        // are compared as the server wrote them.
        parts.push(kind === "TABLE" ? withoutOrder(withoutDefaults(text)) : text);
    }
    return parts;
}

/**
 * The port isn't used, since everything here can be asked through the session.
 */
const shared = { describe: ({ name, ask }) => describe(name, ask) } satisfies Partial<EngineChanges>;
export const mariadbChanges: EngineChanges = { ...shared, schema: mariadbSchema, kinds };
/**
 * The additional kinds come after the shared ones and are picked from the same list, so they also
 * change which shared changes a seed leads to on MySQL.
 */
export const mysqlChanges: EngineChanges = { ...shared, schema: mysqlSchema, kinds: [...kinds, ...mysqlKinds] };
