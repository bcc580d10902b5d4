import type { ReactNode } from "react";
import { EngineSign } from "../pieces/Signs.tsx";
import { useAzureSettings } from "./azureSettings.ts";
import { useStorageAccount } from "./storageAccounts.ts";

/** The storage account that a tab works with, at the start of its toolbar. */
export function AccountLabel({ account }: { account: string }): ReactNode {
    const known = useStorageAccount(account);
    return (
        <span className="connection">
            <EngineSign engine="azure" isConnected={known !== undefined} />
            <span>{known?.name ?? "Its account is gone"}</span>
        </span>
    );
}

/** The user whose permissions apply to the account, at the end of a tab's status bar. */
export function SignedInAs({ account }: { account: string }): ReactNode {
    const { access, signIn } = useStorageAccount(account) ?? {};
    const { signIns } = useAzureSettings();
    const user = access === "signIn" ? signIns.find(({ id }) => id === signIn)?.user : undefined;
    return user && <span className="status-position">Signed in as {user}</span>;
}
