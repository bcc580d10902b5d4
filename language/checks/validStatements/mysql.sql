-----
select 1;
update t set function = 1;
show master status;
source x.sql
show tables\G
warnings
create table t (a int) type=myisam;
grant all on *.* to a identified by 'x';
select 1 from t as _;
flush tables d.t;
explain extended select 1;
select count(*) as rows from t;
select a from t use index (i) ignore index (j);
select a from t procedure analyse();
show procedure status;
explain partitions select 1;
create spatial reference system 4120 name 'x' definition 'y';
alter ignore table t add unique (a);
grant all privileges on *.* to a as b with role c;
show function status;
start transaction with consistent snapshot, read only;
reset query cache;
reset master;
create spatial reference system 5 name 'x' definition 'y';
select * from t use index for join (a) force key (b) where a = 1;
select json_value(j, '$.a' returning signed) from t;
create table t (j json, index i ((json_value(j, '$.id' returning unsigned))));
select cast(a at time zone '+00:00' as datetime) from t;
alter instance reload tls;
start group_replication user='x', password='y';
reset persist x;
set charset default;
create user a identified by password '*12';
flush query cache;
start slave sql_thread until master_log_file = 'x', master_log_pos = 5;
alter schema default collate utf8_bin;
alter database a upgrade data directory name;
delimiter //
create procedure p() begin if(a=1)then select 1;elseif(a=2)then select 2;end if;while(a=1)do set a=1;end while;insert into t values (1) returning a;end//
delimiter ;
create table position (id int);
kill soft 5;
show count(*) warnings;
execute s using 5, 'x';
create schema d character set default;
optimize tables a, b;
show slave 'x' status;
create table t (database int, `option` int);
delimiter $$
use `mydb`$$
create trigger t before insert on u for each row begin end$$
delimiter ;
grant all on *.* to 'a'@'%' require ssl with grant option;
create library if not exists l comment 'x' language javascript as $$ export function f(n) { return n; } $$;
create function f(a int) returns int language javascript using (l as m) as $$ return m.f(a); $$;
show create library l;
create or replace json relational duality view v as select json_duality_object('_id': id, 'a': a) from t;
create materialized view v as select count(*) from t;
grant execute on library d.l to u;
install component 'file://component_validate_password' set global validate_password.length = 12;
select json_value(j, '$.a' returning decimal(5, 2) default 0 on empty) from t;
select * from json_table('[]', '$' columns (a int path '$.a' default 5 on empty)) j;
select a from t group by grouping sets ((a), ());
set session transaction read only, isolation level read committed;
select cast(timestamp "2026-01-02 03:04:05" as char), date "2026-01-02";
flush local tables d.t, d.u for export;
update t set a := 1, b = 2;
select sql_cache * from t;
