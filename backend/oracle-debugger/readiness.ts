/*
 * Asks an Oracle database in advance whether it would let this login debug a given unit and call
 * back to this computer. checkReadiness runs the catalog queries one after another, and the login
 * and address from the first decide how later rows are judged. The answers become requirements
 * that are there or missing, some with SQL that would mend them. Those statements are only
 * returned as text, not run here.
 */
import { BlockList, isIPv6 } from "node:net";
import { quotedText } from "../../language/sqlTexts.ts";
import { askCatalog, catalogQuery, type AskRows } from "../catalogQuery.ts";
import type { Target } from "../connections/savedConnection.ts";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import type { Readiness, Requirement } from "./ipcTypesExtensions.ts";
import type { UnitName } from "./ipcTypesSession.ts";

/**
 * Both ends belong to the range, so a single port has the same number twice.
 */
export interface PortRange {
    from: number;
    /** Inclusive. */
    to: number;
}
/** The ports that are suggested if the database doesn't allow any yet. */
const usualPorts: PortRange = { from: 4000, to: 4999 };

/**
 * The names in each first text become the keys of the rows, in the order of the select list, so
 * both must change together. Where there are parameters, they are the unit's owner and name.
 */
export const readinessQueries = {
    /** `address` is this computer as the database sees it. */
    login: catalogQuery(
        "login address server",
        `select sys_context('USERENV', 'SESSION_USER'), sys_context('USERENV', 'IP_ADDRESS'), sys_context('USERENV', 'SERVER_HOST') from dual`,
    ),
    rights: catalogQuery("right", "select p.privilege from session_privs p where p.privilege like 'DEBUG%'"),
    grants: catalogQuery(
        "right",
        "select t.privilege from all_tab_privs t where t.table_schema = :1 and t.table_name = :2 and t.privilege = 'DEBUG'",
    ),
    network: catalogQuery(
        "host from to status",
        "select a.host, a.lower_port, a.upper_port, a.status from user_host_aces a where upper(a.privilege) = 'JDWP'",
    ),
    compiled: catalogQuery(
        "type hasLines",
        `select t.type, t.plsql_debug from all_plsql_object_settings t where t.owner = :1 and t.name = :2
            and t.type in ('PACKAGE BODY', 'PROCEDURE', 'FUNCTION') order by t.type`,
    ),
};

/** Whether an entry's host matches the address: `*`, the address itself, `10.20.*` or `10.20.0.0/16`. */
function meansAddress(host: string, address: string): boolean {
    const [net = "", length] = host.split("/");
    if (length !== undefined) {
        const family = isIPv6(net) ? "ipv6" : "ipv4";
        const subnet = new BlockList();
        subnet.addSubnet(net, Number(length), family);
        return subnet.check(address, isIPv6(address) ? "ipv6" : "ipv4");
    }
    // Cutting off the star leaves a prefix: `10.20.*` becomes `10.20.`, whose last dot keeps out
    // 10.200.1.1. A lone `*` leaves an empty prefix, which fits every address.
    return host.endsWith("*") ? address.startsWith(host.slice(0, -1)) : host === address;
}

interface Checked {
    readiness: Readiness;
    /**
     * Covers what can be checked in advance. It can be true while the call back is still untried.
     */
    isReady: boolean;
    /** This computer as the database sees it. */
    address: string;
    /** The database's computer, by its own name. */
    server: string;
    ports: PortRange;
}

/**
 * PL/SQL has no ALTER PACKAGE BODY, so a body is compiled through its package, with BODY at the
 * end. Other types go straight into the statement, as in ALTER PROCEDURE.
 */
const compileStatement = (type: string, unit: UnitName): string =>
    type === "PACKAGE BODY"
        ? `ALTER PACKAGE ${pathInSql("oracle", unit.owner, unit.name)} COMPILE DEBUG BODY;`
        : `ALTER ${type} ${pathInSql("oracle", unit.owner, unit.name)} COMPILE DEBUG;`;

/**
 * The login is a text argument here, so it is quoted as a text and not as a name, unlike in the
 * GRANT statements.
 */
function networkEntry(address: string, login: string): string {
    return `BEGIN
  dbms_network_acl_admin.append_host_ace(
    host => '${address}', lower_port => ${usualPorts.from}, upper_port => ${usualPorts.to},
    ace => xs$ace_type(privilege_list => xs$name_list('jdwp'),
      principal_name => ${quotedText("oracle", login)}, principal_type => xs_acl.ptype_db));
END;
/`;
}

/**
 * `mend` is left out entirely if the requirement is met or no statement would help.
 */
const check = (name: Requirement["name"], isThere: boolean, there: string, missing: string, mend?: string): Requirement =>
    isThere ? { name, state: "there", text: there } : { name, state: "missing", text: missing, ...(mend && { mend }) };

/** Checks in advance whether anything would prevent debugging. */
export async function checkReadiness(ask: AskRows, { connection }: Target, unit: UnitName): Promise<Checked> {
    const [{ login = "", address = "", server = "" } = {}] = await askCatalog(ask, readinessQueries.login);
    const rights = new Set((await askCatalog(ask, readinessQueries.rights)).map(({ right }) => right));
    const of = [unit.owner, unit.name];
    // One of the three is enough. The grants are queried last, and only if ownership and the
    // general right don't settle it.
    const mayDebugUnit =
        unit.owner === login || rights.has("DEBUG ANY PROCEDURE") || (await askCatalog(ask, readinessQueries.grants, of)).length > 0;
    const entries = (await askCatalog(ask, readinessQueries.network)).filter(({ host }) => meansAddress(host, address));
    // An entry that denies access takes precedence over those that allow it.
    const entry = entries.some(({ status }) => status === "DENIED") ? undefined : entries[0];
    // Without a row, this is undefined: the requirement then counts as missing, and the statement
    // falls back to a package body.
    const [compiled] = await askCatalog(ask, readinessQueries.compiled, of);
    const path = pathInSql("oracle", unit.owner, unit.name);
    const to = nameInSql("oracle", login);

    // Behind a tunnel, the network requirement is missing whatever the entries say, and has no
    // statement, since another entry wouldn't open a way back.
    const requirements = [
        check(
            "Session",
            rights.has("DEBUG CONNECT SESSION"),
            "DEBUG CONNECT SESSION",
            "DEBUG CONNECT SESSION is missing",
            `GRANT DEBUG CONNECT SESSION TO ${to};`,
        ),
        check("Program", mayDebugUnit, `DEBUG on ${path}`, `DEBUG on ${path} is missing`, `GRANT DEBUG ON ${path} TO ${to};`),
        connection.tunnel
            ? check("Network", false, "", "The connection goes through SSH, and the database can't call back that way")
            : check(
                  "Network",
                  entry !== undefined,
                  `The server may call ${address}`,
                  "The server isn't allowed to call this computer",
                  networkEntry(address, login),
              ),
        check(
            "Compiled",
            compiled?.hasLines === "TRUE",
            `${unit.name} has line numbers`,
            `${unit.name} was compiled without line numbers`,
            compileStatement(compiled?.type ?? "PACKAGE BODY", unit),
        ),
    ];
    // The call back is added only to the returned list, because its state `untried` would
    // otherwise keep `isReady` false. An entry with a lower port of 4000 and no upper one gives
    // 4000 to 4000; without a lower port, the usual range applies.
    return {
        readiness: { login, requirements: [...requirements, { name: "Call back", state: "untried", text: "Not tried" }] },
        isReady: requirements.every(({ state }) => state === "there"),
        address,
        server,
        ports: entry?.from ? { from: Number(entry.from), to: Number(entry.to || entry.from) } : usualPorts,
    };
}
