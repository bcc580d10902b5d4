/** The file is next to the bridge while the server is running. Only the user may read it. */
export const bridgeNote = "bridge.json";

export interface BridgeNote {
    address: string;
    token: string;
}
