import { create } from "zustand";
import { TERMINAL_CHANNELS, type TerminalRequests } from "../../backend/terminal/requests.ts";
import { backend } from "../backend/index.ts";

export const terminalRequests = backend.client<TerminalRequests>(TERMINAL_CHANNELS);

interface TerminalStanding {
    /** The title that the shell sets, usually its current folder. */
    title: string;
    /** Set when the shell has ended. */
    exitCode?: number;
}

/** The states of the tabs' shells, by the tabs' ids. */
export const useTerminals = create<{ terminals: ReadonlyMap<string, TerminalStanding> }>(() => ({ terminals: new Map() }));

export function setTerminal(id: string, standing: TerminalStanding | undefined): void {
    const terminals = new Map(useTerminals.getState().terminals);
    if (standing) {
        terminals.set(id, standing);
    } else {
        terminals.delete(id);
    }
    useTerminals.setState({ terminals });
}
