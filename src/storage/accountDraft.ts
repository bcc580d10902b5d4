import { emulatorAccount, type GivenAccount } from "../../backend/azure-storage/accounts/readAccountText.ts";
import { endpointOf, type StorageAccount } from "../../backend/azure-storage/accounts/storageAccount.ts";
import { changedElsewhere } from "../pieces/changedElsewhere.ts";
import { useAzureSettings } from "./azureSettings.ts";

/** A storage account as edited in its form. */
export type AccountDraft = Omit<StorageAccount, "name"> & { name?: string };

export function newAccountDraft(): AccountDraft {
    const { environment, signIns } = useAzureSettings.getState();
    const signIn = signIns.find((one) => one.environment === environment)?.id;
    return {
        id: crypto.randomUUID(),
        environment,
        account: "",
        ...(signIn === undefined ? { access: "key" } : { access: "signIn", signIn }),
    };
}

/** The ways to connect that the user can choose from. The emulator is an account with a key, at addresses on this computer. */
export const ways = {
    signIn: "Sign-in",
    key: "Account key",
    address: "Signed address",
    emulator: "Local emulator",
} as const;

export type Way = keyof typeof ways;

export const wayOf = ({ access, endpoints }: AccountDraft): Way =>
    access === "key" && /^http:\/\/(127\.|localhost)/.test(endpoints?.blob ?? "") ? "emulator" : access;

/** Returns the initial draft after switching to another way to connect. */
export function changedWay(
    { id, name, environment, account, signIn, assistant }: AccountDraft,
    way: Way,
): GivenAccount & { draft: AccountDraft } {
    const known = signIn ?? useAzureSettings.getState().signIns.find((one) => one.environment === environment)?.id;
    const given =
        way === "emulator"
            ? emulatorAccount()
            : { account: { environment, account, access: way, ...(way === "signIn" && { signIn: known }) }, secrets: {} };
    return { ...given, draft: { id, name, assistant, ...given.account } };
}

export const nameOf = ({ name, account, only }: AccountDraft): string =>
    name?.trim() || (only ? `${only.name} in ${account}` : account.trim()) || "Storage account";

export const isComplete = ({ account, access, signIn }: AccountDraft): boolean =>
    account.trim() !== "" && (access !== "signIn" || signIn !== undefined);

export const completed = (draft: AccountDraft): StorageAccount => ({ ...draft, account: draft.account.trim(), name: nameOf(draft) });

/** The state that a form's tab stores. */
export interface AccountFormState {
    draft: AccountDraft;
    /** The saved account at the time when the draft was last changed. */
    base?: StorageAccount;
}

/** Merges the draft with changes made elsewhere since, such as a different way to connect chosen in the account's menu. */
export function currentDraft({ draft, base }: AccountFormState, saved: StorageAccount | undefined): AccountDraft {
    const changed = base && saved ? changedElsewhere(completed(draft), base, saved) : {};
    return Object.keys(changed).length === 0 ? draft : { ...draft, ...changed };
}

/** Returns the address without its signature. */
export function addressText(draft: AccountDraft): string {
    if (draft.account === "") {
        return "";
    }
    const service = ({ containers: "blob", shares: "file", queues: "queue", tables: "table" } as const)[draft.only?.kind ?? "containers"];
    const endpoint = draft.endpoints ? Object.values(draft.endpoints)[0]! : endpointOf(completed(draft), service);
    return draft.only ? `${endpoint}/${draft.only.name}` : endpoint;
}
