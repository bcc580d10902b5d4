// Runs the tests that need MariaDB on MySQL instead: `npm run test:mysql`, or with the names of some files. Debian's stable packages have no
// MySQL, so `npm test` leaves this out. `PELQUIN_MYSQL` is the path of `mysqld`; without it, root gets the program of Debian's unstable
// packages, with the libraries that it needs, in a folder of its own.
import { execFileSync } from "node:child_process";
import { chmodSync, existsSync, mkdirSync, readFileSync, readdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { needPrograms, root, run, runPackage, setUp } from "./setup.mjs";

async function getMysql() {
    const folder = join(tmpdir(), "pelquin-mysql");
    const program = join(folder, "mysqld");
    if (existsSync(program)) {
        return program;
    }
    await needPrograms({ "/usr/sbin/debootstrap": "debootstrap" });
    const fresh = `${folder}.${process.pid}`;
    try {
        await run("debootstrap", ["--variant=minbase", "--include=mysql-server-core", "--download-only", "sid", fresh], {}, () => true);
        const packages = join(fresh, "var/cache/apt/archives");
        mkdirSync(join(fresh, "files"));
        for (const name of readdirSync(packages).filter((file) => /^(mysql-|lib)/.test(file))) {
            execFileSync("dpkg", ["--extract", join(packages, name), join(fresh, "files")]);
        }
        const libraries = readdirSync(join(fresh, "files/usr/lib")).find((name) => name.endsWith("-linux-gnu")) ?? "";
        const loader = readdirSync(join(fresh, "files/usr/lib", libraries)).find((name) => name.startsWith("ld-linux"));
        const usr = join(folder, "files/usr");
        const own = `--basedir=${usr} --plugin-dir=${usr}/lib/mysql/plugin --lc-messages-dir=${usr}/share/mysql`;
        const start = `exec ${usr}/lib/${libraries}/${loader} --library-path ${usr}/lib/${libraries} ${usr}/sbin/mysqld --no-defaults ${own} "$@"`;
        writeFileSync(join(fresh, "mysqld"), `#!/bin/sh\n# This option must come first.\n[ "$1" = --no-defaults ] && shift\n${start}\n`);
        for (const path of [fresh, join(fresh, "mysqld")]) {
            chmodSync(path, 0o755);
        }
        rmSync(join(fresh, "var"), { recursive: true });
        renameSync(fresh, folder);
    } finally {
        rmSync(fresh, { recursive: true, force: true });
    }
    return program;
}

await setUp();
process.env.PELQUIN_MYSQL ??= await getMysql();
const tests = ["backend", "src"].flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true, encoding: "utf8" }).map((file) => join(folder, file)),
);
const onServer = tests.filter(
    (file) => file.endsWith(".test.ts") && /databaseServer\("mariadb"|openTestDatabases/.test(readFileSync(join(root, file), "utf8")),
);
const chosen = process.argv.slice(2);
await runPackage("vitest", ["run", ...(chosen.length > 0 ? chosen : onServer)]).catch((error) => {
    console.error(error.message);
    process.exitCode = 1;
});
