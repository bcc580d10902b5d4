import { emulatorAccount, type GivenAccount } from "../../backend/azure-storage/accounts/readAccountText.ts";
import { endpointOf, type StorageAccount } from "../../backend/azure-storage/accounts/storageAccount.ts";

/** An account as its form has it. */
export type AccountDraft = Omit<StorageAccount, "name"> & { name?: string };

export const newAccountDraft = (): AccountDraft => ({ id: crypto.randomUUID(), environment: "public", account: "", access: "key" });

/** What the user chooses among. The emulator is an account with a key, at addresses of this computer. */
export const ways = {
    key: "Account key",
    address: "Signed address",
    emulator: "Local emulator",
} as const;

export type Way = keyof typeof ways;

export const wayOf = ({ access, endpoints }: AccountDraft): Way =>
    access === "key" && /^http:\/\/(127\.|localhost)/.test(endpoints?.blob ?? "") ? "emulator" : access;

/** What another way in begins with. */
export function changedWay({ id, name, environment, account }: AccountDraft, way: Way): GivenAccount & { draft: AccountDraft } {
    const given: GivenAccount = way === "emulator" ? emulatorAccount() : { account: { environment, account, access: way }, secrets: {} };
    return { ...given, draft: { id, name, ...given.account } };
}

export const nameOf = ({ name, account, only }: AccountDraft): string =>
    name?.trim() || (only ? `${only.name} in ${account}` : account.trim()) || "Storage account";

export const isComplete = ({ account }: AccountDraft): boolean => account.trim() !== "";

export const completed = (draft: AccountDraft): StorageAccount => ({ ...draft, account: draft.account.trim(), name: nameOf(draft) });

/** The address without its signature. */
export function addressText(draft: AccountDraft): string {
    if (!isComplete(draft)) {
        return "";
    }
    const service = ({ containers: "blob", shares: "file", queues: "queue", tables: "table" } as const)[draft.only?.kind ?? "containers"];
    const endpoint = draft.endpoints ? Object.values(draft.endpoints)[0]! : endpointOf(completed(draft), service);
    return draft.only ? `${endpoint}/${draft.only.name}` : endpoint;
}
