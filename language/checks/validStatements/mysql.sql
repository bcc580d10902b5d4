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
