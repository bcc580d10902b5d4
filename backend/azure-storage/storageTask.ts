// A separate process for Azure, since the clients take a third of a second to load and parse long lists of XML.
import { Cancelled } from "../../desktop/cancelled.ts";
import { createHandlerTable, failureOf, type HandlerTable } from "../../desktop/handlers.ts";
import { OpenQuestions } from "../../desktop/openQuestions.ts";
import type { Answer, Ask, Cancel, Part } from "../../desktop/requests.ts";
import { createCredentials } from "../azure-environments/credentials.ts";
import { createHttpClient } from "../azure-environments/httpClient.ts";
import type { SignIn } from "../azure-environments/signIn.ts";
import type { Task } from "../processes/tasks.ts";
import { createLeaseStore } from "./leases/leaseStore.ts";
import type { StorageAccess, StorageAccount, StorageSecrets } from "./accounts/storageAccount.ts";
import { registerStorageAreas, type StorageTools } from "./storageAreas.ts";
import { StorageRefusal } from "./storageErrors.ts";
import { createStorageClients, type StorageClients } from "./storageClients.ts";
import { serviceError } from "./serviceErrors.ts";

/** What this process requests from the back end. */
export interface StorageQuestions {
    /**
     * Results are written without promises here. `ask` and the back end's table of answers add
     * them, since each call is a message and a reply.
     */
    access: (account: string, asksOnce: boolean) => StorageAccess;
    accessOf: (account: StorageAccount, given: StorageSecrets) => StorageAccess;
    saveAccount: (account: StorageAccount, secrets: StorageSecrets) => StorageAccount;
    signIn: (id: string) => SignIn;
    saveSignIn: (signIn: SignIn) => void;
    /** Returns the tokens of a sign-in by its id. */
    tokens: (signIn: string) => string | undefined;
    keepTokens: (signIn: string, tokens: string) => void;
    proxy: () => StorageAccess["proxy"];
}

/**
 * The back end recognises a question by the key `question`, which answers and parts of answers
 * don't have.
 */
export interface StorageQuestion {
    question: number;
    name: keyof StorageQuestions;
    /**
     * The arguments in the order of the named function's parameters. Only `ask` checks their
     * types.
     */
    given: unknown[];
}

/**
 * Orders have no field for their kind: they are told apart by the keys `folder`, `cancel` and
 * `question`, and whatever has none of them is a request. A new kind needs a key of its own that
 * is tested before that.
 */
export type StorageOrder =
    | { folder: string }
    | Ask
    | Cancel
    /** The answer to a question. */
    | (Omit<Answer, "id"> & { question: number });
export type StorageReport = Answer | Part | StorageQuestion;

/**
 * Creates the task of a process that answers requests with the handlers that `register` adds. With `asksOnce`, the user isn't asked again for
 * an account's key after declining.
 */
export const storageTask =
    (
        register: (handlers: Pick<HandlerTable, "handle">, tools: StorageTools) => void,
        asksOnce = false,
    ): Task<StorageOrder, StorageReport> =>
    (report) => {
        // The table stays empty until the order with the folder arrives, so that has to be the
        // first one. The back end sends it right after the start.
        const handlers = createHandlerTable();
        const calls = new Map<number, AbortController>();
        // Questions are numbered separately from the back end's requests, so request 3 and
        // question 3 can be open at the same time.
        const questions = new OpenQuestions();

        // Sends a question to the back end and returns a promise that settles when the order with
        // the same number arrives. The name determines the types of the arguments and of the
        // answer.
        function ask<Name extends keyof StorageQuestions>(
            name: Name,
            ...given: Parameters<StorageQuestions[Name]>
        ): Promise<ReturnType<StorageQuestions[Name]>> {
            const { id, answer } = questions.add<ReturnType<StorageQuestions[Name]>>();
            void report({ question: id, name, given });
            return answer;
        }

        // Runs one request and reports its outcome under its id. Request 7 can send several `{ id:
        // 7, part }`, and then ends with either `{ id: 7, answer }` or `{ id: 7, failure }`.
        async function answer({ id, channel, given }: Ask): Promise<void> {
            const cancelled = new AbortController();
            // The controller is registered before the handler starts, so that a cancel can reach
            // it at any moment of its work.
            calls.set(id, cancelled);
            const call = { signal: cancelled.signal, send: (part: unknown) => report({ id, part }) };
            try {
                // Because the report is awaited inside the `try`, an answer that can't be sent
                // becomes a failure too.
                await report({ id, answer: await handlers.answer(call, channel, given) });
            } catch (error) {
                // A refusal describes the current state, so it is reported even after a cancel.
                const isMere = cancelled.signal.aborted && !(error instanceof StorageRefusal);
                // After a cancel, whatever error the interrupted work threw is replaced by the
                // `Cancelled` that was the reason. Other errors are converted by `serviceError`
                // first.
                await report({ id, failure: failureOf(isMere ? cancelled.signal.reason : serviceError(error)) });
            } finally {
                calls.delete(id);
            }
        }

        const httpClient = createHttpClient(() => ask("proxy"));
        // Sign-ins and tokens are kept by the back end, so reading or saving them is a question as
        // well. Both sets of clients and the registered areas share these credentials.
        const credentials = createCredentials(
            {
                signIn: (id) => ask("signIn", id),
                saveSignIn: (signIn) => ask("saveSignIn", signIn),
                tokens: (signIn) => ask("tokens", signIn),
                keepTokens: (signIn, tokens) => ask("keepTokens", signIn, tokens),
            },
            httpClient,
        );

        // Adds a credential to the access of accounts that use a sign-in, and returns any other
        // access as it came. It takes the promise itself, so the result of `ask` can be passed
        // directly.
        async function withCredential(asked: Promise<StorageAccess>): Promise<StorageAccess> {
            const access = await asked;
            const { access: way, signIn = "" } = access.account;
            return way === "signIn" ? { ...access, credential: (await credentials.of(signIn)).credential } : access;
        }

        return (order) => {
            if ("folder" in order) {
                const leases = createLeaseStore(order.folder);
                // Both sets of clients share one store of leases and differ only in whether the
                // user may be asked again. By default, `clients` may ask again after a refusal,
                // but `backgroundClients` don't.
                const clientsThat = (askOnce: boolean): StorageClients =>
                    createStorageClients((account) => withCredential(ask("access", account, askOnce)), leases);
                register(handlers, {
                    clients: clientsThat(asksOnce),
                    backgroundClients: clientsThat(true),
                    leases,
                    // Here the account and its secrets come from the caller, whereas the clients
                    // above ask by the account's id.
                    accessOf: (account, given) => withCredential(ask("accessOf", account, given)),
                    saveAccount: (account, secrets) => ask("saveAccount", account, secrets),
                    credentials,
                    httpClient,
                    proxy: () => ask("proxy"),
                    folder: order.folder,
                });
            } else if ("cancel" in order) {
                // A cancel can cross with the answer. The call is no longer in the map then, and
                // nothing happens.
                calls.get(order.cancel)?.abort(new Cancelled());
            } else if ("question" in order) {
                // `OpenQuestions` finds entries by `id`, so the question's number is copied there.
                // This settles the promise that `ask` returned, with an answer or a failure.
                questions.take({ ...order, id: order.question });
            } else {
                // The request isn't awaited, so others can run beside it and its own cancel can be
                // taken meanwhile.
                void answer(order);
            }
        };
    };

export default storageTask(registerStorageAreas);
