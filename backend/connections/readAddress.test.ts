import { expect, test } from "vitest";
import { readAddress, readServer } from "./readAddress.ts";
import type { SavedConnection } from "./savedConnection.ts";

const shop = { host: "db.example", user: "anna", database: "shop" };
const descriptor = "(DESCRIPTION=(ADDRESS=(PROTOCOL=TCP)(HOST=db.example)(PORT=1522))(CONNECT_DATA=(SERVER=DEDICATED)(SERVICE_NAME=shop)))";

test.each<[string, Partial<SavedConnection>, password?: string]>([
    ["postgres://anna:p%40ss@db.example:5433/shop?sslmode=disable", { engine: "pgsql", ...shop, port: 5433, tls: "off" }, "p@ss"],
    ["postgresql+psycopg://anna:a/b@c@db.example,db2.example/shop?sslmode=require", { engine: "pgsql", ...shop }, "a/b@c"],
    ["postgres://%2Fvar%2Frun%2Fpostgresql/shop", { engine: "pgsql", host: "/var/run/postgresql", database: "shop" }],
    ["postgres://[::1]:5433/shop", { engine: "pgsql", host: "::1", port: 5433, database: "shop" }],
    ["host=db.example port=5432 dbname='my shop' user=anna password='it\\'s'", { engine: "pgsql", ...shop, database: "my shop" }, "it's"],
    ["host=db.example,db2.example port=5433,5434 dbname=shop user=anna", { engine: "pgsql", ...shop, port: 5433 }],
    ['export DATABASE_URL="postgres://anna:x@db.example/shop"', { engine: "pgsql", ...shop }, "x"],
    ["spring.datasource.url = jdbc:postgresql://db.example/shop?user=anna", { engine: "pgsql", ...shop }],
    ["mysql://anna@db.example:3306/shop", { engine: "mysql", ...shop }],
    ["jdbc:mariadb://db.example/shop?user=anna&password=x%26y&useSSL=false", { engine: "mysql", ...shop, tls: "off" }, "x&y"],
    ["jdbc:postgresql://db.example:5432/shop?user=anna&ssl=true", { engine: "pgsql", ...shop }],
    [
        "jdbc:sqlserver://db.example\\SALES:1444;databaseName=shop;user=anna;password={50%;x};encrypt=true;trustServerCertificate=true",
        { engine: "mssql", ...shop, host: "db.example\\SALES", port: 1444, tls: "encrypt" },
        "50%;x",
    ],
    ["sqlserver://anna:x@db.example/SALES?database=shop", { engine: "mssql", ...shop, host: "db.example\\SALES" }, "x"],
    [
        "Server=tcp:db.example,1433;Initial Catalog=shop;User ID=anna;Password='a;b''c';Encrypt=True;HostNameInCertificate=*.example",
        { engine: "mssql", ...shop },
        "a;b'c",
    ],
    [
        "Data Source=.\\SQLEXPRESS;Initial Catalog=shop;Integrated Security=True",
        { engine: "mssql", host: ".\\SQLEXPRESS", database: "shop" },
    ],
    ["Server=tcp:db.example,1433;Initial Catalog=shop;User ID=anna;Password={your_password};Encrypt=True", { engine: "mssql", ...shop }],
    [
        '"Shop": "Server=.\\\\SALES;Initial Catalog=shop;User Id=anna;Password=x\\u002By",',
        { engine: "mssql", ...shop, host: ".\\SALES" },
        "x+y",
    ],
    [
        '<add connectionString="Data Source=db.example;Initial Catalog=shop;User Id=anna;Password=x&lt;&amp;y" />',
        { engine: "mssql", ...shop },
        "x<&y",
    ],
    ['DATABASE_URL="sqlserver://db.example:1433;database=shop;user=anna;password=x"', { engine: "mssql", ...shop }, "x"],
    ["Driver={ODBC Driver 18 for SQL Server};Server=db.example;Database=shop;UID=anna;PWD={a}}b;c}", { engine: "mssql", ...shop }, "a}b;c"],
    [
        "DRIVER={MySQL ODBC 8.0 Unicode Driver};SERVER=db.example;PORT=3307;DATABASE=shop;UID=anna;PWD=x",
        { engine: "mysql", ...shop, port: 3307 },
        "x",
    ],
    ["Host=db.example;Port=5432;Username=anna;Password=x;Database=shop;SSL Mode=Disable", { engine: "pgsql", ...shop, tls: "off" }, "x"],
    ["Data Source=db.example:1522/shop;User Id=anna;Password=x", { engine: "oracle", ...shop, port: 1522, tls: "off" }, "x"],
    ["jdbc:oracle:thin:@db.example:1521:shop", { engine: "oracle", host: "db.example", database: "shop", tls: "off" }],
    ["jdbc:oracle:thin:anna/x@//db.example:1522/shop", { engine: "oracle", ...shop, port: 1522, tls: "off" }, "x"],
    [`jdbc:oracle:thin:@${descriptor}`, { engine: "oracle", host: "db.example", port: 1522, database: "shop", tls: "off" }],
    [`SHOP = ${descriptor}`, { engine: "oracle", host: "db.example", port: 1522, database: "shop", tls: "off" }],
    ["anna/x@//db.example/shop", { engine: "oracle", ...shop, tls: "off" }, "x"],
    ["sqlplus -L anna/x@db.example/shop", { engine: "oracle", ...shop, tls: "off" }, "x"],
    ["anna@tcps://db.example:1521/shop?wallet_location=/x", { engine: "oracle", ...shop, tls: "verify" }],
    ["/home/anna/shop.db", { engine: "sqlite", file: "/home/anna/shop.db" }],
    ['"C:\\Data\\shop.sqlite"', { engine: "sqlite", file: "C:\\Data\\shop.sqlite" }],
    ["jdbc:sqlite:C:/Data/shop.db", { engine: "sqlite", file: "C:/Data/shop.db" }],
    ["sqlite:////home/anna/shop.db", { engine: "sqlite", file: "/home/anna/shop.db" }],
    ["Data Source=shop.db;Version=3", { engine: "sqlite", file: "shop.db" }],
])("%s", (text, connection, password) => {
    const address = readAddress(text, connection.engine === "oracle" && !text.includes("1522/") ? "oracle" : "pgsql");
    expect([address?.connection, address?.secrets]).toEqual([connection, password ? { password } : {}]);
});

test("a server's name alone isn't an address, and may include a port", () => {
    for (const name of ["db", "db.example:5433", "10.20.4.17", "db\\SHOP", "/var/run/postgresql", "[::1]", "", "a=b"]) {
        expect(readAddress(name, "pgsql")).toBeUndefined();
    }
    expect(readAddress("db:1521", "oracle")).toBeUndefined();
    expect(readServer("db:5433", "pgsql")).toEqual({ host: "db", port: 5433 });
    expect(readServer("db\\SHOP, 1444", "mssql")).toEqual({ host: "db\\SHOP", port: 1444 });
    expect(readServer("fe80::1", "pgsql")).toEqual({ host: "fe80::1" });
});
