/** What a program needs to use the assistant's tools. The token is a secret: it goes by the environment, never by arguments. */
export interface McpPairing {
    address: string;
    token: string;
}
