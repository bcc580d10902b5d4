/** Lies beside the bridge while the server runs. Only the user may read it. */
export const bridgeNote = "bridge.json";

export interface BridgeNote {
    address: string;
    token: string;
}
