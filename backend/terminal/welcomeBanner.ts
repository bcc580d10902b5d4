import { platform } from "node:process";
import type { AssistantAccess } from "../connections/savedConnection.ts";

export interface BannerFacts {
    /** Undefined while the server for agents is off. */
    address?: string;
    /** The connections that the user has opened to the assistant. */
    connections: { name: string; assistant: AssistantAccess; readOnly?: boolean }[];
}

const grey = "\u001B[2m";
const plain = "\u001B[0m";

/** Connections can be named by others, so control characters must not reach the terminal. */
const shown = (name: string): string => name.replaceAll(/\p{Cc}/gu, " ");

const inShell = (variable: string): string => (platform === "win32" ? `%${variable}%` : `$${variable}`);

/** Returns the first lines of a terminal. They name the variable that contains the token, but never the token itself. */
export function buildAiWelcomeBanner({ address, connections }: BannerFacts): string {
    const open = connections.map(
        ({ name, assistant, readOnly }) =>
            `${shown(name)} (${assistant === "ask" && !readOnly ? "reads, asks before it changes" : "reads"})`,
    );
    const lines =
        address === undefined
            ? ["Pelquin's tools are off. Turn them on in the assistant's settings, then open a new terminal."]
            : [
                  "Programs in this terminal can use Pelquin's tools.",
                  `Address: ${inShell("PELQUIN_MCP_URL")}   Token: ${inShell("PELQUIN_MCP_TOKEN")}, until the terminal is closed`,
                  `Connections: ${open.join(", ") || "none yet; open some in the assistant's settings"}`,
              ];
    return `${lines.map((line) => `${grey}${line}${plain}`).join("\r\n")}\r\n\r\n`;
}
