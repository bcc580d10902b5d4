import { storageError, type StorageError } from "./storageErrors.ts";
import { SIGN_IN_NEEDED } from "./requests.ts";

interface SignInFailure {
    name?: string;
    message?: string;
    errorResponse?: { error?: string; errorDescription?: string };
}

/** By the error number in the text from Microsoft Entra. */
const known: Record<string, string> = {
    AADSTS50011:
        "The registered app doesn't have this redirect address. Add http://localhost to its redirect addresses for mobile and desktop programs.",
    AADSTS50020: "This person isn't known in that company's directory. Sign in as someone else, or ask for an invitation.",
    AADSTS53003: "Your company's policies don't allow this computer. Ask your administrator.",
    AADSTS65001: "The registered app doesn't have permission to use Azure on your behalf yet. Ask an administrator of your company.",
    AADSTS700016: "There is no app with this id in your company's directory. Check the id of the registered app.",
    AADSTS7000218: "The registered app doesn't allow desktop programs. Allow public client flows in its settings.",
    AADSTS90002: "This directory doesn't exist. Check the directory given after the id of the registered app.",
};

const names = new Set(["AuthenticationRequiredError", "CredentialUnavailableError", "AuthenticationError", "AggregateAuthenticationError"]);

/** By the text of the sign-in package's own errors. */
const own: readonly (readonly [RegExp, string])[] = [
    [
        /automatic authentication has been disabled/i,
        "The sign-in has expired, or this computer's keyring doesn't have it. Edit the account and sign in again.",
    ],
    [
        /could not be found/i,
        "Azure's command-line tool isn't installed here, or isn't on the path. Install it, or sign in with the browser.",
    ],
    [/az login/i, 'Nobody is signed in to Azure\'s command-line tool. Run "az login" in a terminal, then try again.'],
];

/** Errors of the network, also as Azure's command-line tool writes them. The user is still signed in. */
const noNetwork =
    /endpoints_resolution_error|network_error|ENOTFOUND|ECONNREFUSED|ECONNRESET|ETIMEDOUT|EAI_AGAIN|HTTPSConnectionPool|Connection aborted/;

export const signInUnreachable = storageError("unreachable", "The sign-in page can't be reached. Check this computer's network.");

/** Turns an error of the sign-in package into a sentence with the next step. Returns nothing for other errors. */
export function signInErrorIn(error: object): StorageError | undefined {
    const { name = "", message = "", errorResponse } = error as SignInFailure;
    if (!names.has(name)) {
        return undefined;
    }
    const said = errorResponse?.errorDescription ?? message;
    if (noNetwork.test(said)) {
        return signInUnreachable;
    }
    const [number = ""] = /AADSTS\d+/.exec(said) ?? [];
    const text = known[number] ?? own.find(([pattern]) => pattern.test(said))?.[1];
    return storageError("denied", text ?? `The sign-in failed: ${said.split(/[\r\n]/, 1)[0]!}`, {
        code: number || SIGN_IN_NEEDED,
    });
}
