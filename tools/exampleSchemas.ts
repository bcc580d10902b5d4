import type { EngineId } from "../language/engines.ts";
import { onMysql } from "./databaseServers.ts";

/** What MySQL itself has. */
const mysqlSchema = String.raw`
create table ${"`Weird ``Name.x`"} (${"`select`"} int unsigned auto_increment primary key, ${"`Größe`"} varchar(30) character set latin2 collate latin2_bin unique comment 'it''s \\ here', e enum('a','it''s','b,c') default 'it''s', s set('x','y') default 'x,y') comment 'two\nlines'
create table t (id bigint not null default (uuid_short()) primary key, n int default null, z varchar(10) not null default '', d datetime(6) default current_timestamp(6) on update current_timestamp(6), ts timestamp null, ts2 timestamp not null default '2000-01-01', amount decimal(12,2) unsigned zerofill check (amount < 100), doc json default (json_object('it''s', json_array(1, '"\\'))), u binary(16) default (uuid_to_bin(uuid())), b bit(3) default b'101', bin varbinary(5) default x'00ff27', expr varchar(50) default (concat('a', 'b''c\\d', _utf8mb4'€')), day date default (curdate()), g int as (n + 1) virtual, p int generated always as (n * 2) stored unique, q varchar(20) as (concat(z, '''\\')) virtual invisible, hidden int default 5 invisible, geo point not null srid 4326, flat geometry, txt text character set utf8mb4, fl float default 1.5, y year, ti time(3), vec vector(3), check (n > 0), constraint named check (z <> 'it''s'), constraint loose check (n < 1000 and z like 'a\\_%') not enforced, key pre (txt(20), n desc), fulltext key ft (txt), fulltext key ng (z) with parser ngram, spatial key sp (geo), key ign (n) comment 'unused' invisible, key h (z) using hash, key fx ((lower(z)), (n * 2) desc), unique key tags ((cast(doc->'$.tags' as unsigned array)), id), key quoted ((concat(z, 'it''s \\')))) engine=InnoDB row_format=compressed key_block_size=8 default charset=utf8mb4 collate=utf8mb4_unicode_ci
create table a (id int primary key, b int, key (b))
create table b (id int primary key, a int, constraint ${"`to a`"} foreign key (a) references a (id) on delete cascade on update set null)
alter table a add foreign key (b) references b (id)
create table selfie (id int primary key, parent int references selfie (id), x int, y int, unique (x, y), foreign key (y, x) references selfie (x, y))
create table parts (id int, day date not null, primary key (id, day)) partition by range columns (day) (partition p0 values less than ('2024-01-01') comment = 'old', partition p1 values less than maxvalue)
create table subs (id int, at datetime, made int as (id + 1) stored, key ((id + 1))) partition by range (to_days(at)) subpartition by hash (id) subpartitions 2 (partition p0 values less than (739000), partition p1 values less than maxvalue)
create table keyed (id int primary key, n int invisible) partition by key () partitions 3
set sql_generate_invisible_primary_key = on
create table no_key (name varchar(20))
set sql_generate_invisible_primary_key = off
create table mem (id int) engine=MyISAM checksum=1 max_rows=5
create table fast (id int, key (id) using btree) engine=MEMORY
create table old (name char(5) character set latin1 collate latin1_german1_ci, nat national varchar(5), bytes blob default (0x00ff), at time default '-12:00:00') default charset=latin1 stats_persistent=0 encryption='N' compression='zlib'
create function tax(amount decimal(10,2), ${"`odd name`"} varchar(20) character set latin1) returns decimal(10,2) deterministic no sql comment 'it''s' return amount * 0.2 + length('a\'b\\n')
create definer = ${"`my user`@`%`"} procedure p(in a int, out b int, inout c varchar(10)) modifies sql data sql security invoker begin declare x int default 0; set b = a, c = 'it''s'; /* keep */ select * from t; end
create trigger tr1 before insert on t for each row begin set new.n = new.n + 1; end
create trigger tr2 before insert on t for each row precedes tr1 set new.z = 'it''s'
create event ev on schedule every 1 day starts '2030-01-01 00:00:00' on completion preserve disable comment 'e' do delete from mem
set sql_mode = 'ANSI_QUOTES,PIPES_AS_CONCAT'
create function ansi() returns varchar(10) deterministic begin return 'a' || 'b'; end
set sql_mode = default
create view z_first as select id, n as ${"`odd ``col`"}, tax(n, 'x') as tax, 'it''s ${"`t`"}' as lit from t where z like 'a%'
create algorithm=merge sql security invoker view a_second as select z.*, w.${"`Größe`"} from z_first z join ${"`Weird ``Name.x`"} w on w.${"`select`"} = z.id where z.id > 0 with cascaded check option
create table bytes (id int, a varchar(20) default ('€ä\n\\'), b varchar(20) as (concat('€ä', id)), c varchar(20) default '€ä\n\\', ${"`Größe`"} int check (${"`Größe`"} > 0), check (a <> '€ä'), key kk ((concat(a,'€ä'))), s enum('€','ä') default ('€'), bb varbinary(10) default 'a\0ä''', n2 binary(3) default 'a', n3 varbinary(4) not null default '', n4 binary(2) not null default x'ff00', n5 varbinary(5) not null default 'it''s')`;

/** One object of each kind, one statement on each line. */
export const exampleSchemas: Partial<Record<EngineId, string>> = {
    pgsql: String.raw`
create schema "Other schema"
comment on schema "Other schema" is 'it''s here'
create schema app
create extension hstore with schema app
create collation app.nocase (provider = icu, locale = 'und-u-ks-level2', deterministic = false)
create text search dictionary app.german (template = snowball, language = german, stopwords = german)
create text search configuration app.de (copy = german)
alter text search configuration app.de alter mapping for word, "float" with app.german, simple
comment on text search configuration app.de is 'for articles'
create type app.mood as enum ('sad', 'it''s ok', 'Happy')
create type app.place as (x double precision, y numeric(8,3), "Z z" text collate "C")
create domain app.email as varchar(200) collate "C" default 'a@b' not null constraint has_at check (value like '%@%')
create type app.span as range (subtype = numeric)
create sequence app.free start 100 increment -5 minvalue -1000 maxvalue 100 cache 7 cycle
create function app.tax(amount numeric, rate numeric default 0.2) returns numeric language sql immutable as 'select amount * rate'
create function app.tax(amount integer) returns integer language sql immutable begin atomic select amount / 5; end
create aggregate app.total_of_parts(numeric) (sfunc = numeric_add, stype = numeric, combinefunc = numeric_add, msfunc = numeric_add, minvfunc = numeric_sub, mstype = numeric, parallel = safe)
create aggregate app.middle(float8 order by anyelement) (sfunc = ordered_set_transition, stype = internal, finalfunc = percentile_disc_final, finalfunc_extra)
create procedure app.nothing(inout n integer) language plpgsql as $$ begin n := n + 1; end $$
create aggregate app.total(numeric) (sfunc = numeric_add, stype = numeric, initcond = '0')
create table app."Weird ""Name.x" ("select" integer generated always as identity (start with 10 increment by 2) primary key, "Größe" text collate app.nocase unique, mood app.mood default 'it''s ok', p app.place, mail app.email)
create table app.orders (id serial primary key, small smallserial not null, customer integer not null, parent integer references app.orders on delete set null on update cascade deferrable initially deferred, net numeric(12,2) not null default 0, gross numeric generated always as (net * 1.2) stored, virt numeric generated always as (net + 1) virtual, taxed numeric default app.tax(5.0), made timestamptz(3) default now(), tags text[] default '{a,b}', doc jsonb default '{}', bits bit(5), vb bit varying, ch char, iv interval day to second(2), during tstzrange, code varchar(10) collate "C" not null, state text compression pglz, flags varchar(5)[3], constraint positive check (net >= 0), constraint busy exclude using gist (during with &&) where (customer > 0), constraint twice unique nulls not distinct (customer, code) include (net)) with (fillfactor = 70, autovacuum_enabled = off)
alter table app.orders add constraint later check (net < 1e9) not valid
comment on table app.orders is E'two\nlines'
comment on column app.orders.net is 'before tax'
comment on function app.tax(integer) is 'whole'
create index on app.orders (lower(code) desc nulls last, made) where net > 0
create index orders_tags on app.orders using gin (tags)
create index ops on app.orders (code text_pattern_ops, state collate "C" desc) with (fillfactor=50)
create unique index "Mixed Case" on app.orders ((net * 2), customer) include (small)
alter table app.orders cluster on orders_pkey
comment on index app."Mixed Case" is 'for the twins'
alter table app.orders alter state set storage external, alter state set statistics 300, alter code set (n_distinct = -0.5), replica identity full
create table app.a (id int primary key, b int)
create table app.b (id int primary key, a int references app.a not null)
alter table app.a add foreign key (b) references app.b match full on delete cascade not valid
create table "Other schema"."T" (a int, b int, x int references app.a, primary key (b, a))
create table app.m (a int, b int, foreign key (a, b) references "Other schema"."T" (b, a))
create table app.parts (id int generated by default as identity, day date not null, area text default 'x', amount int check (amount > 0), primary key (id, day, area)) partition by range (day)
create table app.parts_24 partition of app.parts for values from ('2024-01-01') to ('2025-01-01') partition by list (area)
create table app.parts_24_x partition of app.parts_24 (area default 'y') for values in ('x', 'y')
create table app.parts_rest partition of app.parts (constraint own_key unique (amount)) default
create index on app.parts (area)
create index own on app.parts_rest (amount)
create table app.base (id int, note text not null)
create table app.child (extra int default 3) inherits (app.base)
alter table app.child alter note set default 'own', alter id set not null
create table app.gone_parent (id int primary key, x int, y int, constraint some_go foreign key (x, y) references "Other schema"."T" (b, a) on delete set null (x))
comment on constraint some_go on app.gone_parent is 'x goes'
create table app.seats (id int4range, during daterange, primary key (id, during without overlaps))
create table app.taken (id int4range, during daterange, constraint in_seat foreign key (id, period during) references app.seats (id, period during), constraint told check (not isempty(id)) not enforced)
create table app.placed of app.place (x not null default 1)
create unlogged table app.fast (id int)
create table app.none ()
create function app.last_order() returns app.orders language sql stable as 'select * from app.orders order by id desc limit 1'
create function app.count_fast() returns int language plpgsql as $$ begin return (select count(*) from app.fast); end $$
create table app.circle (n int default app.count_fast(), who text)
create function app.of_circle(c app.circle) returns int language sql immutable as 'select 1'
alter table app.circle add check (app.of_circle(circle) > 0)
create view app.z_first as select o.id, o.code, sum(l.net) s from app.orders o join app.orders l on l.parent = o.id group by o.id
create view app.a_second with (security_barrier) as select *, app.tax(1) t from app.z_first
comment on view app.a_second is 'v'
alter view app.a_second alter t set default 7
comment on column app.a_second.t is 'tt'
create materialized view app.mat as select code, count(*) n from app.orders group by code
create unique index on app.mat (code)
create function app.touch() returns trigger language plpgsql as $$ begin new.made := now(); return new; end $$
create trigger touch before update of net, code on app.orders for each row when (old.net is distinct from new.net) execute function app.touch('a b', '1')
create trigger off after insert on app.orders for each statement execute function app.touch()
alter table app.orders disable trigger off
comment on trigger touch on app.orders is 'when it changed'
create trigger on_parts before insert on app.parts for each row execute function app.touch()
create rule quiet as on delete to app.fast do instead nothing
alter table app.fast enable row level security
create policy mine on app.fast for select to postgres using (id > 0)
create statistics app.st (dependencies) on customer, code from app.orders`,
    mysql: onMysql
        ? mysqlSchema
        : String.raw`
create table ${"`Weird ``Name.x`"} (${"`select`"} int unsigned auto_increment primary key, ${"`Größe`"} varchar(30) character set latin2 collate latin2_bin unique comment 'it''s \\ here', e enum('a','it''s','b,c') default 'it''s', s set('x','y') default 'x,y') comment 'two\nlines'
create sequence free start with 100 increment by -5 minvalue -1000 maxvalue 100 cache 7 cycle
create table t (id bigint not null default nextval(free) primary key, n int default null, z varchar(10) not null default '', d datetime(6) default current_timestamp(6) on update current_timestamp(6), ts timestamp null, ts2 timestamp not null default '2000-01-01', amount decimal(12,2) unsigned zerofill check (amount < 100), doc json, u uuid default uuid(), ip inet6, b bit(3) default b'101', bin varbinary(5) default x'00ff27', expr varchar(50) default (concat('a', 'b''c')), g int as (n + 1) virtual, p int generated always as (n * 2) stored unique, hidden int invisible default 5, geo point not null, txt text character set utf8mb4, fl float default 1.5, y year, ti time(3), check (n > 0), constraint named check (z <> 'it''s'), key pre (txt(20), n desc), fulltext key ft (txt), spatial key sp (geo), key ign (n) ignored comment 'unused', key h (z) using hash) engine=InnoDB row_format=compressed key_block_size=8 default charset=utf8mb4 collate=utf8mb4_unicode_ci
create table a (id int primary key, b int, key (b))
create table b (id int primary key, a int, constraint ${"`to a`"} foreign key (a) references a (id) on delete cascade on update set null)
alter table a add foreign key (b) references b (id)
create table selfie (id int primary key, parent int references selfie (id), x int, y int, unique (x, y), foreign key (y, x) references selfie (x, y))
create table parts (id int, day date not null, primary key (id, day)) partition by range columns (day) (partition p0 values less than ('2024-01-01') comment = 'old', partition p1 values less than maxvalue)
create table ver (id int, x int without system versioning) with system versioning
create table per (id int, s date, e date, period for valid (s, e), unique (id, valid without overlaps))
create table aria (id int) engine=Aria transactional=0
create table mem (id int) engine=MyISAM checksum=1 max_rows=5
create function tax(amount decimal(10,2), ${"`odd name`"} varchar(20) character set latin1) returns decimal(10,2) deterministic no sql comment 'it''s' return amount * 0.2 + length('a\'b\\n')
create definer = ${"`my user`@`%`"} procedure p(in a int, out b int, inout c varchar(10)) modifies sql data sql security invoker begin declare x int default 0; set b = a, c = 'it''s'; /* keep */ select * from t; end
create trigger tr1 before insert on t for each row begin set new.n = new.n + 1; end
create trigger tr2 before insert on t for each row precedes tr1 set new.z = 'it''s'
create event ev on schedule every 1 day starts '2030-01-01 00:00:00' on completion preserve disable comment 'e' do delete from mem
set sql_mode = 'ANSI_QUOTES,PIPES_AS_CONCAT'
create function ansi() returns varchar(10) deterministic begin return 'a' || 'b'; end
set sql_mode = default
create view z_first as select id, n as ${"`odd ``col`"}, tax(n, 'x') as tax, 'it''s ${"`t`"}' as lit from t where z like 'a%'
create algorithm=merge sql security invoker view a_second as select z.*, w.${"`Größe`"} from z_first z join ${"`Weird ``Name.x`"} w on w.${"`select`"} = z.id where z.id > 0 with cascaded check option`,
    sqlite: String.raw`
create table "Weird ""Name.x" ("select" integer primary key autoincrement, [Größe] text collate nocase unique, ${"`b``q`"} blob default x'00ff')
create table t (id integer primary key, n int not null on conflict replace default -5, m text default 'it''s, (ok)' check (m <> ')' /* , */), d datetime default current_timestamp, e default (abs(-1) + 2), g int as (n + 1), s text generated always as (m || 'x') stored, parent int references t on delete set null deferrable initially deferred, constraint "named one" check (n > 0 or n is null), unique (n, m collate nocase) on conflict ignore, foreign key (n, m) references two (a, b) on update cascade)
create table two (a int, b text collate rtrim, c real default 1e3, primary key (b, a desc)) without rowid
create table st (id int primary key, v any, w integer default true) strict
create table intdesc (id integer primary key desc, x varchar(10) constraint nn not null)
create table inner_keys (code text primary key on conflict replace, other text unique on conflict ignore)
create table untyped (a, b, c)
create table asselect as select 1 as one, 'x' as two
alter table t add column added text default 'later'
create index i1 on t (lower(m) desc, n) where n > 0 and m like '%(%'
create unique index i2 on two (c, b collate nocase desc) where c > 0 -- or 'none'
create virtual table ft using fts5(body, title)
create view v as select id, n from t
create view gone as select * from missing
create view after as select * from v -- last
create trigger tr after update of n on t when new.n > 0 begin update t set m = 'x;y' where id = new.id; end
create trigger vi instead of insert on v begin select 1; end`,
};
