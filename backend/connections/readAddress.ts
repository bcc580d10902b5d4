import { engines, type EngineId } from "../../language/engines.ts";
import type { ConnectionSecrets, SavedConnection } from "./savedConnection.ts";

/** The parts of a connection found in a pasted text. Settings that the text doesn't contain are missing. */
export interface Address {
    connection: Partial<SavedConnection> & { engine: EngineId };
    secrets: ConnectionSecrets;
    /** Parts that a connection has no setting for, or that were interpreted differently. */
    leftOut?: { what: string; why: string }[];
}

/** Settings by name. The names are in lower case without spaces, hyphens and underscores, since programs spell them differently. */
type Settings = Map<string, string>;

const plain = (name: string): string => name.toLowerCase().replace(/[\s_-]/g, "");

/** Names that programs use for the same setting, in `plain` form. */
const names = {
    host: ["host", "server", "datasource", "address", "addr", "networkaddress", "servername", "hostaddr"],
    port: ["port", "portnumber"],
    user: ["user", "userid", "uid", "username"],
    password: ["password", "pwd"],
    database: ["database", "initialcatalog", "databasename", "dbname", "db", "dbq"],
    tls: ["encrypt", "encryption", "sslmode", "ssl", "usessl", "tls", "requiressl"],
    trust: ["trustservercertificate", "trustcert"],
    authorities: ["sslrootcert", "rootcertificate", "sslca", "sslcert.authority", "servercertificate", "serversslcert"],
    serverName: ["hostnameincertificate"],
    instance: ["instance", "instancename"],
    timeZone: ["timezone", "connectiontimezone", "servertimezone"],
    readOnly: ["readonly", "applicationintent"],
} as const;

const valueOf = (settings: Settings, what: keyof typeof names): string | undefined =>
    names[what].map((name) => settings.get(name)).find((value) => value !== undefined && value !== "");

/** What Azure's website writes in place of the password. */
const placeholder = /^\{?your[-_]password([-_]here)?\}?$/i;

const isOn = (value: string | undefined): boolean => /^(true|yes|1|on|readonly)$/i.test(value ?? "");

function tlsOf(settings: Settings): SavedConnection["tls"] {
    const wish = valueOf(settings, "tls")?.toLowerCase();
    if (isOn(valueOf(settings, "trust"))) {
        return "encrypt";
    }
    // Without an answer, Oracle's default port would mean no encryption, but its cloud uses TLS there.
    if (wish === "tcps") {
        return "verify";
    }
    return wish !== undefined && /^(false|no|0|off|disable|disabled|none|optional)$/.test(wish) ? "off" : undefined;
}

/** Removes missing values, so that they don't overwrite fields of the form. */
const withoutGaps = <Values extends object>(values: Values): Values =>
    Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined && value !== "")) as Values;

/** Reads "db", "db:5432", "[::1]:5432" or "tcp:db\\SHOP,1433". */
export function readServer(text: string, engine: EngineId): Pick<SavedConnection, "host" | "port"> {
    const server = text.trim().replace(/^(tcp|np|lpc|admin):/i, "");
    const [, address, addressPort] = /^\[([^\]]+)\](?:[:,]\s*(\d+))?$/.exec(server) ?? [];
    if (address) {
        return withoutGaps({ host: address, port: addressPort ? Number(addressPort) : undefined });
    }
    const [, host, port] = (engine === "mssql" ? /^([^,]+)[,:]\s*(\d{1,5})$/ : /^([^:]+):(\d{1,5})$/).exec(server) ?? [];
    return host ? { host: host.trim(), port: Number(port) } : { host: server };
}

function addressOf(engine: EngineId, settings: Settings): Address {
    // If there are several alternative servers, the first is used. For SQL Server, a comma separates the port instead.
    const partsOf = (text = ""): string[] => (engine === "mssql" ? [text] : text.split(","));
    const [host = "", ...otherHosts] = partsOf(valueOf(settings, "host"));
    const server = readServer(host, engine);
    const instance = valueOf(settings, "instance");
    const port = Number(partsOf(valueOf(settings, "port"))[0]) || server.port;
    const given = valueOf(settings, "password");
    const password = given && placeholder.test(given) ? undefined : given;
    const certificate = valueOf(settings, "serverName");
    const database = valueOf(settings, "database") ?? (engine === "oracle" ? settings.get("sid") : undefined);
    const leftOut: Address["leftOut"] = [];
    if (otherHosts.length > 0) {
        leftOut.push({
            what: `${otherHosts.length} more ${otherHosts.length === 1 ? "address" : "addresses"}`,
            why: "A connection can only have one server, so the first one is used.",
        });
    }
    const isEntra = /^active ?directory/i.test(settings.get("authentication") ?? "");
    const isWindows = /^(?:true|yes|sspi)$/i.test(settings.get("integratedsecurity") ?? settings.get("trustedconnection") ?? "");
    if (engine === "mssql" && (isEntra || isWindows)) {
        leftOut.push({
            what: isEntra ? "Signing in with Microsoft Entra" : "Signing in as the current Windows user",
            why: `Enter a SQL Server login${isEntra ? "" : ", or DOMAIN\\user and its password"}.`,
        });
    }
    return {
        connection: withoutGaps({
            engine,
            host: instance && server.host ? `${server.host}\\${instance}` : server.host,
            port: port === (engines[engine] as { port?: number }).port ? undefined : port,
            user: valueOf(settings, "user"),
            database,
            tls: tlsOf(settings),
            authorities: valueOf(settings, "authorities"),
            // A pattern such as "*.database.windows.net" says nothing new if it fits the host.
            serverName: certificate?.startsWith("*.") && server.host?.endsWith(certificate.slice(1)) ? undefined : certificate,
            timeZone: engine === "mssql" ? undefined : valueOf(settings, "timeZone"),
            readOnly: isOn(valueOf(settings, "readOnly")) || undefined,
            usesReplica: isOn(settings.get("applicationintent")) || undefined,
        }),
        secrets: password ? { password } : {},
        ...(leftOut.length > 0 && { leftOut }),
    };
}

const knownNames: ReadonlySet<string> = new Set(Object.values(names).flat());

/** Whether `readSettings` supports a setting of this name. */
export const isKnownSetting = (name: string): boolean => knownNames.has(plain(name));

/** Reads one connection from the settings file of a program. If a name occurs several times, the last one counts. */
export const readSettings = (engine: EngineId, settings: readonly (readonly [name: string, value: string])[]): Address =>
    addressOf(engine, new Map(settings.map(([name, value]) => [plain(name), value])));

const fileAddress = (file: string): Address => ({ connection: { engine: "sqlite", file }, secrets: {} });

const schemes: Record<string, EngineId> = {
    postgres: "pgsql",
    postgresql: "pgsql",
    mysql: "mysql",
    mysqlx: "mysql",
    mariadb: "mysql",
    sqlserver: "mssql",
    mssql: "mssql",
    oracle: "oracle",
    sqlite: "sqlite",
    sqlite3: "sqlite",
};

function decode(text: string | undefined): string | undefined {
    try {
        return text === undefined ? undefined : decodeURIComponent(text);
    } catch {
        // The text contains a literal percent sign.
        return text;
    }
}

/** Reads the part after the "?". */
function readParameters(text: string): Settings {
    const pairs = text.split("&").flatMap((pair) => {
        const at = pair.indexOf("=");
        return at < 0 ? [] : [[plain(pair.slice(0, at)), decode(pair.slice(at + 1)) ?? ""] as const];
    });
    return new Map(pairs);
}

/** Reads "scheme://user:password@host:port/database?name=value", where only the host is required. A password may contain "@" and "/". */
function readUrl(text: string): Address | undefined {
    const [, scheme = "", rest = ""] = /^([a-z\d]+)(?:\+\w+)?:(?:\/\/)?(.*)$/is.exec(text) ?? [];
    const engine = Object.hasOwn(schemes, scheme.toLowerCase()) ? schemes[scheme.toLowerCase()] : undefined;
    if (!engine) {
        return undefined;
    }
    if (engine === "sqlite") {
        // In the Python library's format, three slashes start a relative path and four an absolute one; other programs write three for
        // both.
        const path = (decode(rest.split("?")[0]) ?? "").replace(/^\/\/+/, "/");
        return fileAddress(/^\/[a-z]:[/\\]/i.test(path) ? path.slice(1) : path);
    }
    const [, address = "", parameters = ""] = /^([^?]*)\??(.*)$/s.exec(rest) ?? [];
    const at = address.lastIndexOf("@");
    const [, user, password] = at < 0 ? [] : (/^([^:]*):?(.*)$/s.exec(address.slice(0, at)) ?? []);
    const [, place = "", path] = /^([^/]*)\/?(.*)$/s.exec(address.slice(at + 1)) ?? [];
    const settings = readParameters(parameters);
    const isInstance = engine === "mssql" && settings.has("database");
    const given = {
        host: decode(place),
        user: decode(user),
        password: decode(password),
        [isInstance ? "instance" : "database"]: decode(path),
    };
    for (const [name, value] of Object.entries(given)) {
        if (value) {
            settings.set(name, value);
        }
    }
    return addressOf(engine, settings);
}

/** Reads the required parts of "(DESCRIPTION=(ADDRESS=(HOST=db)(PORT=1521))(CONNECT_DATA=(SERVICE_NAME=shop)))". */
function readDescriptor(text: string): Settings | undefined {
    const parts = (name: string): string[] =>
        [...text.matchAll(new RegExp(`\\(\\s*${name}\\s*=\\s*([^()]*?)\\s*\\)`, "gi"))].map(([, value]) => value!);
    if (!/^\s*(?:\w[\w.]*\s*=\s*)?\(\s*DESCRIPTION/i.test(text)) {
        return undefined;
    }
    return new Map([
        ["host", parts("HOST").join(",")],
        ["port", parts("PORT").join(",")],
        ["database", parts("SERVICE_NAME")[0] ?? ""],
        ["sid", parts("SID")[0] ?? ""],
        ["tls", parts("PROTOCOL")[0]?.toLowerCase() === "tcps" ? "tcps" : "off"],
    ]);
}

/** Reads Oracle's short format: "user/password@//db:1521/shop", "tcps://db/shop", "db:1521:SID". */
function readEasyConnect(text: string): Settings | undefined {
    const [, credentials, place = text] = /^([^@]*)@(.*)$/s.exec(text) ?? [];
    const [, user, password] = /^([^/]*)\/?(.*)$/s.exec(credentials ?? "") ?? [];
    const settings =
        readDescriptor(place)
        ?? (() => {
            const [, protocol, host, port, sign, name] =
                /^(?:(tcps?):)?(?:\/\/)?(\[[^\]]+\]|[^/:\s]+)(?::(\d+))?([/:])([a-z_][\w.$#-]*)(?::\w+)?(?:\/\w+)?(?:\?.*)?$/i.exec(place)
                ?? [];
            return host
                ? new Map([
                      ["host", host],
                      ["port", port ?? ""],
                      [sign === ":" ? "sid" : "database", name ?? ""],
                      ["tls", protocol?.toLowerCase() === "tcps" ? "tcps" : "off"],
                  ])
                : undefined;
        })();
    settings?.set("user", user ?? "").set("password", password ?? "");
    return settings;
}

function readJdbc(text: string): Address | undefined {
    const [, kind = "", rest = ""] = /^jdbc:(?:jtds:)?(\w+):(.*)$/is.exec(text) ?? [];
    if (kind === "oracle") {
        const settings = readEasyConnect(rest.replace(/^(thin|oci\d?):/i, ""));
        return settings && addressOf("oracle", settings);
    }
    if (kind !== "sqlserver") {
        return readUrl(`${kind}:${rest}`);
    }
    const [place = "", ...parameters] = rest.replace(/^\/\//, "").split(";");
    const [server = "", database = ""] = place.split("/");
    return addressOf("mssql", new Map([["host", server], ["database", database], ...(readPairs(parameters.join(";")) ?? [])]));
}

/** Reads "Name=value;Name='a;b';Name={c}}d}". A quote inside a quoted value is doubled. */
function readPairs(text: string): Settings | undefined {
    const settings: Settings = new Map();
    const pair = /([^=;]+)=\s*(?:(?:"((?:[^"]|"")*)"|'((?:[^']|'')*)'|\{((?:[^}]|\}\})*)\})\s*(?=;|$)|([^;]*))(?:;|$)/gy;
    const whole = text.trim().replace(/;+$/, "");
    for (let found = pair.exec(whole); found; found = pair.exec(whole)) {
        const [, name = "", double, single, braces, bare] = found;
        const value = double?.replaceAll('""', '"') ?? single?.replaceAll("''", "'") ?? braces?.replaceAll("}}", "}") ?? bare?.trim() ?? "";
        settings.set(plain(name.trim()), value);
        if (pair.lastIndex >= whole.length) {
            return settings;
        }
    }
    return undefined;
}

/** Reads the format of PostgreSQL's own programs: "host=db dbname='my shop'". */
function readWords(text: string): Settings | undefined {
    const word = /\s*(\w+)\s*=\s*(?:'((?:[^'\\]|\\.)*)'|(\S*))\s*/gy;
    const settings: Settings = new Map();
    for (let found = word.exec(text); found; found = word.exec(text)) {
        settings.set(plain(found[1]!), (found[2] ?? found[3] ?? "").replace(/\\(.)/g, "$1"));
        if (word.lastIndex >= text.length) {
            return settings.size > 1 || settings.has("host") ? settings : undefined;
        }
    }
    return undefined;
}

const fileName = /\.(db3?|sqlite3?|s3db|sl3|gpkg)$/i;

/** Detects the engine by names that only its programs use. */
function engineOf(settings: Settings, assumed: EngineId): EngineId {
    const has = (...some: string[]): boolean => some.some((name) => settings.has(name));
    const driver = `${settings.get("driver") ?? ""} ${settings.get("provider") ?? ""}`.toLowerCase();
    const source = settings.get("datasource") ?? "";
    const byDriver = (
        [
            [/postgres/, "pgsql"],
            [/mysql|mariadb/, "mysql"],
            [/oracle/, "oracle"],
            [/sqlite/, "sqlite"],
            [/sql ?server|sqlncli|msoledbsql|freetds/, "mssql"],
        ] as const
    ).find(([sign]) => sign.test(driver));
    if (byDriver) {
        return byDriver[1];
    }
    if (fileName.test(source) || /^:memory:$|^file:/.test(source)) {
        return "sqlite";
    }
    if (/^\s*\(\s*description/i.test(source) || /^[^/\\,]+\/[\w.$#]+$/.test(source)) {
        return "oracle";
    }
    if (
        has(
            "initialcatalog",
            "integratedsecurity",
            "trustservercertificate",
            "trustedconnection",
            "multipleactiveresultsets",
            "applicationintent",
        )
    ) {
        return "mssql";
    }
    if (has("username", "searchpath") && has("host")) {
        return "pgsql";
    }
    return has("uid", "allowuservariables", "defaultcommandtimeout") && has("port") ? "mysql" : assumed;
}

function readConnectionString(text: string, assumed: EngineId): Address | undefined {
    const settings = readPairs(text);
    if (!settings || (settings.size < 2 && !/^(data ?source|server|host|driver)=/i.test(text))) {
        return undefined;
    }
    const engine = engineOf(settings, assumed === "sqlite" ? "mssql" : assumed);
    if (engine === "sqlite") {
        return fileAddress((valueOf(settings, "host") ?? valueOf(settings, "database") ?? "").replace(/^file:/, ""));
    }
    if (engine === "oracle") {
        const place = readEasyConnect(valueOf(settings, "host") ?? settings.get("dbq") ?? "");
        return addressOf("oracle", new Map([...settings, ...[...(place ?? [])].filter(([, value]) => value !== "")]));
    }
    return addressOf(engine, settings);
}

/** What comes before an address in a settings file or a command: "DATABASE_URL=", "export URL=", "sqlplus -L". */
const introduction = /^(?:[\w.\s]+=\s*(?=["']?(?:jdbc:|\w+(?:\+\w+)?:\/\/))|sqlplus\s+(?:-\w+\s+)*)/i;

const entities: Partial<Record<string, string>> = { quot: '"', apos: "'", lt: "<", gt: ">", amp: "&" };

/** Returns the address in a line that was copied from a program's JSON or XML settings. .NET writes "+" as \u002B in JSON. */
function inSettings(line: string): string {
    const [, json] = /^["{].*:\s*"((?:[^"\\]|\\.)+)"[\s,}]*$/s.exec(line) ?? [];
    const [, xml] = /^<.*\bconnectionString\s*=\s*"([^"]+)"/is.exec(line) ?? [];
    return (
        json?.replaceAll(/\\(?:u([\da-fA-F]{4})|(.))/g, (_, code?: string, letter = "") =>
            code ? String.fromCharCode(Number.parseInt(code, 16)) : String(letter),
        )
        ?? xml?.replaceAll(/&(\w+);/g, (all, name: string) => entities[name] ?? all)
        ?? line
    );
}

/**
 * Reads the connection strings and addresses of other programs: URLs, JDBC, ADO.NET, ODBC, Oracle's and PostgreSQL's own formats, and the
 * path of a file. Returns undefined if the text is only a server's name. `assumed` is the engine to use if the text fits several.
 */
export function readAddress(text: string, assumed: EngineId): Address | undefined {
    const address = inSettings(text.trim())
        .replace(introduction, "")
        .replace(/^(["'])(.*)\1$/s, "$2");
    // Some programs write SQL Server's settings as JDBC does, but without that word.
    if (/^(?:jdbc:|sqlserver:\/\/[^/]*;)/i.test(address)) {
        return readJdbc(address.replace(/^(?!jdbc:)/i, "jdbc:"));
    }
    if (/^(?:~?[/\\]|[a-z]:[/\\]|\.{1,2}[/\\]|file:)/i.test(address) && (assumed === "sqlite" || fileName.test(address))) {
        return fileAddress(address.replace(/^file:(\/\/)?(?=\/|[^/])/i, ""));
    }
    const url = readUrl(address);
    if (url) {
        return url;
    }
    const isEasyConnect = /^[^@\s=;]*@(tcps?:)?\/\/|^(?:\w[\w.]*\s*=\s*)?\(\s*description|^[^\s/:@]+:1521[/:]\w/i.test(address);
    if (address.includes("=") && !isEasyConnect) {
        const words = address.includes(";") ? undefined : readWords(address);
        return words ? addressOf("pgsql", words) : readConnectionString(address, assumed);
    }
    const settings = isEasyConnect || assumed === "oracle" ? (readDescriptor(address) ?? readEasyConnect(address)) : undefined;
    return settings && addressOf("oracle", settings);
}
