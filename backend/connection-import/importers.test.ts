/*
 * Runs texts and files through the same two functions that the back end uses, so format detection,
 * parsing and the order of the results are tested together. The table has one text for each
 * foreign format and compares compact summaries of what was found and left out. The last test
 * writes files to a temporary folder, shared by the whole run, to check what depends on a file's
 * name, encoding or size.
 */
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { readConnectionFile, readConnectionText } from "./readConnections.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
afterAll(() => rmSync(folder, { recursive: true }));

/** Returns one line for each connection: its line number, its settings and its password. */
async function importText(text: string): Promise<{ format: string; found: string[]; leftOut: string[] }> {
    // No file name is passed on, so the format has to be detected from the content alone.
    const read = await readConnectionText("The text", text);
    if ("passphrase" in read) {
        throw new Error("A passphrase is asked for.");
    }
    // The settings appear in the order in which the importer built the connection, so the expected
    // strings depend on that order. A setting that is missing leaves no trace: port 5432 of the
    // first pgpass entry isn't listed, while 5433 of the second is.
    return {
        format: read.format,
        found: read.found.map(({ connection: { engine, ...values }, secrets: { password }, line }) =>
            [
                line,
                engine,
                ...Object.entries(values).map(([name, value]) => `${name}=${String(value)}`),
                ...(password ? [`(${password})`] : []),
            ].join(" "),
        ),
        leftOut: read.leftOut.map(({ line, what }) => `${line} ${what}`),
    };
}

// Each row has the expected format, the text, the connections and what is left out. The rows also
// fix less obvious rules. In pgpass, `a\:b\\c` means `a:b\c`, but the unescaped colon in `x:y`
// belongs to the password. In mysqlOptions, `[client_live]` inherits the user of `[client]` but
// keeps its own host, although `[mysql]` follows it. In tnsnames, the unclosed entry OPEN must not
// swallow OLD.
test.each([
    [
        "pgpass",
        String.raw`# shop
db.example:5432:shop:anna:a\:b\\c
db.example:5433:*:*:x:y
fe80\:\:1:*:shop:anna:
*:*:*:anna:top secret
db.example:5432 secret`,
        [
            String.raw`2 pgsql host=db.example user=anna database=shop (a:b\c)`,
            "3 pgsql host=db.example port=5433 (x:y)",
            "4 pgsql host=fe80::1 user=anna database=shop",
        ],
        ["5 A password for every server", "6 This line"],
    ],
    [
        "pgService",
        "[shop]\n# the live one\nhost=db.example,db2.example,db3.example\nport=5433\ndbname=shop\nuser=anna\npassword=a=b#c\nsslmode=disable\nconnect_timeout=3\npassword secret\n\n[empty]",
        ["1 pgsql host=db.example port=5433 user=anna database=shop tls=off name=shop (a=b#c)"],
        ["1 2 more addresses of shop", "9 connect_timeout of shop", "10 password of shop", "12 empty"],
    ],
    [
        "mysqlOptions",
        String.raw`[mysqld]
port = 3309
[client]
user = anna   # for all
password = "a#b\\c"
ssl_mode=DISABLED
default-character-set = utf8mb4
!includedir /etc/mysql/conf.d/
[client_live]
host=db.example
password='it s'
skip-ssl
[mysql]
socket=/run/mysqld/mysqld.sock`,
        [
            String.raw`3 mysql host=/run/mysqld/mysqld.sock user=anna tls=off (a#b\c)`,
            "9 mysql host=db.example user=anna tls=off name=live (it s)",
        ],
        ["1 [mysqld]", "7 default-character-set of client", "8 !includedir /etc/mysql/conf.d/"],
    ],
    [
        "tnsnames",
        `# live
SHOP.WORLD, SHOP =
  (DESCRIPTION = # one of two
    (LOAD_BALANCE = yes)
    (ADDRESS_LIST =
      (ADDRESS = (PROTOCOL = TCP)(HOST = db1.example)(PORT = 1522))
      (ADDRESS = (PROTOCOL = TCP)(HOST = db2.example)(PORT = 1522))
    )
    (CONNECT_DATA = (SERVER = DEDICATED)(SERVICE_NAME = shop))
  )
LOCAL = (DESCRIPTION = (ADDRESS = (PROTOCOL = IPC)(KEY = x))(CONNECT_DATA = (SID = x)))
OPEN = (DESCRIPTION = (ADDRESS = (HOST = a))
OLD =
(DESCRIPTION = (ADDRESS = (PROTOCOL = TCPS)(HOST = old.example)(PORT = 2484))(CONNECT_DATA = (SID = OLD)))
IFILE = /opt/more.ora`,
        [
            "2 oracle host=db1.example port=1522 database=shop tls=off name=SHOP.WORLD",
            "13 oracle host=old.example port=2484 database=OLD tls=verify name=OLD",
        ],
        ["2 1 more address of SHOP.WORLD", "2 SHOP", "2 LOAD_BALANCE of SHOP.WORLD", "11 LOCAL", "12 OPEN", "15 IFILE"],
    ],
    [
        "addresses",
        `# all of them
DATABASE_URL="postgres://anna:x@db.example/shop"
Server=db.example;Initial Catalog=shop;User ID=anna;Password=y
my password is z
jdbc:oracle:thin:@db.example:1521:shop
jdbc:oracle:thin:@//db.example:1521/shop
postgres://db.example:5433,db2.example:5434/shop`,
        [
            "2 pgsql host=db.example user=anna database=shop name=DATABASE_URL (x)",
            "3 mssql host=db.example user=anna database=shop (y)",
            "5 oracle host=db.example database=shop tls=off",
            "6 oracle host=db.example database=shop tls=off",
            "7 pgsql host=db.example port=5433 database=shop",
        ],
        ["4 This line", "7 1 more address"],
    ],
])("%s", async (format, text, found, leftOut) => {
    // Compares complete lists in order, so an additional or misplaced entry fails as well.
    expect(await importText(text)).toEqual({ format, found, leftOut });
});

test("a file's format is detected by its name and beginning, and large or binary files aren't read completely", async () => {
    const path = (name: string, content: string | Buffer): string => {
        writeFileSync(join(folder, name), content);
        return join(folder, name);
    };
    // The text has no group that would give the format away, so only the name `my.cnf` does.
    // Finding nothing is no error for this format.
    expect(await readConnectionFile(path("my.cnf", "!includedir /etc/mysql/conf.d/\n"))).toMatchObject({
        format: "mysqlOptions",
        found: [],
    });
    // Half of the bytes of ASCII characters are zeros in UTF-16, and only the byte order mark
    // keeps the file from being refused as binary. The password also shows that the carriage
    // return is removed.
    expect(await readConnectionFile(path("pgpass.conf", Buffer.from("\ufeffdb:*:*:ännä:x\r\n", "utf16le")))).toMatchObject({
        found: [{ connection: { host: "db", user: "ännä" }, secrets: { password: "x" } }],
    });
    // Grown to 8 GB, far above the limit for text files. It is still accepted, because the SQLite
    // header is recognised before the size is checked, and the result only needs the path.
    const database = path("shop", "SQLite format 3\0rest");
    truncateSync(database, 2 ** 33);
    expect(await readConnectionFile(database)).toMatchObject({ found: [{ connection: { engine: "sqlite", file: database } }] });
    // The name ends with `.cnf`, but the zeros are noticed before names are considered.
    await expect(readConnectionFile(path(".mylogin.cnf", Buffer.from([0, 0, 0, 0, 7, 1, 200])))).rejects.toThrow("isn't a text file");
    // One short line, under a name that belongs to no format, so the pattern for the content has
    // to recognise it.
    const large = path("huge.txt", "host:5432:a:b:c\n");
    // The rest is zeros, which would only be noticed if the whole file were read.
    truncateSync(path("long.txt", `${"db:5432:a:b:c\n".repeat(400)}`), 2 ** 33);
    // The 400 lines of 14 bytes fill 5600 bytes, more than the 4096 that are probed, so no zero is
    // seen and the size decides: 2 ** 33 bytes are 8192 MB.
    await expect(readConnectionFile(join(folder, "long.txt"))).rejects.toThrow("has 8192 MB; the limit for files with connections is 8 MB");
    expect(await readConnectionFile(large)).toMatchObject({ format: "pgpass" });
    // Text that matches no format is read as addresses, the one format for which finding nothing
    // is an error.
    await expect(readConnectionFile(path("notes.txt", "call Anna"))).rejects.toThrow("No connections were found in");
});
