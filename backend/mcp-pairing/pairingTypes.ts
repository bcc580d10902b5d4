/**
 * What a program needs to use the assistant's tools. The token is a secret, so it is passed in the environment and never as an argument.
 */
export interface McpPairing {
    address: string;
    token: string;
}
