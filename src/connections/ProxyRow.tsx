import { useEffect, useState, type ReactNode } from "react";
import { NETWORK_CHANNELS, type NetworkRequests, type NetworkSettings } from "../../backend/network/requests.ts";
import { backend } from "../backend/index.ts";
import { tell } from "../pieces/toasts.tsx";
import { Row, SecretRow, TextRow } from "../pieces/formRows.tsx";
import { proxyText, readProxy } from "./proxyAddress.ts";

const requests = backend.client<NetworkRequests>(NETWORK_CHANNELS);

interface Typed {
    address: string;
    password?: string;
    direct: string;
}

function ProxyFields({
    settings: { proxy },
    onDone,
}: {
    settings: NetworkSettings;
    onDone: (settings?: NetworkSettings) => void;
}): ReactNode {
    const [{ address, password, direct }, setTyped] = useState<Typed>({
        address: proxy ? proxyText(proxy) : "",
        direct: proxy?.direct?.join(", ") ?? "",
    });
    const read = readProxy(address);
    const isReadable = read !== undefined || address.trim() === "";

    async function save(): Promise<void> {
        const hosts = direct.split(/[\s,;]+/).filter(Boolean);
        const hasPassword = read && proxy && proxyText(read.proxy) === proxyText(proxy) ? proxy.hasPassword : undefined;
        const changed: NetworkSettings = read ? { proxy: { ...read.proxy, hasPassword, ...(hosts.length > 0 && { direct: hosts }) } } : {};
        try {
            await requests.save(changed, password ?? read?.password);
            onDone(await requests.read());
        } catch (error) {
            tell(`The proxy could not be saved: ${(error as Error).message}`, { failed: true });
        }
    }
    return (
        <>
            <TextRow
                label="Proxy"
                autoFocus
                value={address}
                placeholder="None"
                hint={isReadable ? "http://proxy:3128 or socks5://user@proxy:1080" : "This isn't a proxy address"}
                onValue={(typed) => setTyped({ address: typed, password, direct })}
            />
            {read?.proxy.user && (
                <SecretRow
                    label="Proxy password"
                    typed={password}
                    isKept={proxy?.hasPassword}
                    onValue={(typed) => setTyped({ address, password: typed, direct })}
                />
            )}
            {read && (
                <TextRow
                    label="Except for"
                    value={direct}
                    hint="Servers to reach without the proxy: db1, .example.com"
                    onValue={(typed) => setTyped({ address, password, direct: typed })}
                />
            )}
            <Row label="">
                {() => (
                    <span className="row-buttons">
                        <button type="button" className="plain-button" disabled={!isReadable} onClick={() => void save()}>
                            {read ? "Use it for all connections" : "Use no proxy"}
                        </button>
                        <button type="button" className="quiet-button" onClick={() => onDone()}>
                            Don't change it
                        </button>
                    </span>
                )}
            </Row>
        </>
    );
}

/** The proxy setting applies to all connections of this computer. */
export function ProxyRow(): ReactNode {
    const [settings, setSettings] = useState<NetworkSettings>();
    const [failure, setFailure] = useState<string>();
    const [isOpen, setOpen] = useState(false);
    useEffect(() => {
        requests.read().then(setSettings, (error: Error) => setFailure(error.message));
    }, []);
    if (isOpen && settings) {
        return (
            <ProxyFields
                settings={settings}
                onDone={(changed = settings) => {
                    setSettings(changed);
                    setOpen(false);
                }}
            />
        );
    }
    return (
        <Row label="Proxy" hint={failure}>
            {(id) => (
                <span className="row-buttons">
                    <span>{settings?.proxy ? `${proxyText(settings.proxy)}, for all connections` : "None"}</span>
                    <button id={id} type="button" className="link" disabled={!settings} onClick={() => setOpen(true)}>
                        Change it…
                    </button>
                </span>
            )}
        </Row>
    );
}
