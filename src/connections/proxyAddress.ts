import type { Proxy } from "../../backend/connections/savedConnection.ts";

const usualPorts = { http: 3128, socks5: 1080 } as const;

export const proxyText = ({ kind, user, host, port }: Proxy): string =>
    `${kind}://${user ? `${encodeURIComponent(user)}@` : ""}${host}:${port}`;

/** Reads "proxy:3128" or "socks5://anna:password@proxy". Returns undefined if the text isn't a proxy address. */
export function readProxy(text: string): { proxy: Proxy; password?: string } | undefined {
    const address = /^\w+:\/\//.test(text.trim()) ? text.trim() : `http://${text.trim()}`;
    const kind = /^socks(5h?)?:/i.test(address) ? "socks5" : /^https?:/i.test(address) ? "http" : undefined;
    const at = URL.canParse(address) ? new URL(address.replace(/^\w+:/, "http:")) : undefined;
    if (!kind || !at?.hostname) {
        return undefined;
    }
    const port = Number(/:(\d+)\/?$/.exec(address)?.[1]) || usualPorts[kind];
    return {
        proxy: { kind, host: at.hostname.replace(/^\[|\]$/g, ""), port, ...(at.username && { user: decodeURIComponent(at.username) }) },
        ...(at.password && { password: decodeURIComponent(at.password) }),
    };
}
