import type { AssistantAccess } from "../connections/savedConnection.ts";

export interface BannerFacts {
    /** Missing while the server that agents work with is switched off. */
    address?: string;
    /** What the user has opened to the assistant. */
    connections: { name: string; assistant: AssistantAccess; readOnly?: boolean }[];
}

const grey = "\u001B[2m";
const plain = "\u001B[0m";

/** Somebody else may have named a connection: nothing in it reaches the terminal as an order. */
const shown = (name: string): string => name.replaceAll(/\p{Cc}/gu, " ");

/** The first lines of a terminal. They name where the token stands and never the token. */
export function buildAiWelcomeBanner({ address, connections }: BannerFacts): string {
    const open = connections.map(
        ({ name, assistant, readOnly }) =>
            `${shown(name)} (${assistant === "ask" && !readOnly ? "reads, asks before it changes" : "reads"})`,
    );
    const lines =
        address === undefined
            ? ["Pelquin's tools are switched off. Switch them on in the assistant's settings, then open a new terminal."]
            : [
                  "Pelquin's tools are open to the programs in this terminal.",
                  "Address: $PELQUIN_MCP_URL   Token: $PELQUIN_MCP_TOKEN, until the terminal is closed",
                  `Connections: ${open.join(", ") || "none yet; open some in the assistant's settings"}`,
              ];
    return `${lines.map((line) => `${grey}${line}${plain}`).join("\r\n")}\r\n\r\n`;
}
