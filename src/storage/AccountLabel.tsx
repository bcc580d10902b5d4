import type { ReactNode } from "react";
import { EngineSign } from "../pieces/Signs.tsx";
import { useStorageAccount } from "./storageAccounts.ts";

/** Which storage account a tab works on, at the front of its bar. */
export function AccountLabel({ account }: { account: string }): ReactNode {
    const known = useStorageAccount(account);
    return (
        <span className="connection">
            <EngineSign engine="azure" isConnected={known !== undefined} />
            <span>{known?.name ?? "Its account is gone"}</span>
        </span>
    );
}
