import type { ReactNode } from "react";
import { EngineSign } from "../pieces/Signs.tsx";
import { useAzureSettings } from "./azureSettings.ts";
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

/** Whose rights hold for the account, at the end of a tab's status. */
export function SignedInAs({ account }: { account: string }): ReactNode {
    const { access, signIn } = useStorageAccount(account) ?? {};
    const { signIns } = useAzureSettings();
    const user = access === "signIn" ? signIns.find(({ id }) => id === signIn)?.user : undefined;
    return user && <span className="status-position">Signed in as {user}</span>;
}
