import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { failureOf } from "../../desktop/handlers.ts";
import type { Ipc } from "../../desktop/ipc.ts";
import { OpenQuestions } from "../../desktop/openQuestions.ts";
import type { AzureSettingsStore } from "../azure-environments/settingsStore.ts";
import type { Processes, TaskProcess } from "../processes/processes.ts";
import type { StorageAccountStore } from "./accounts/accountStore.ts";
import { createLeaseStore } from "./leases/leaseStore.ts";
import type { StorageAccess } from "./accounts/storageAccount.ts";
import { KEPT_TRANSFER_CHANNELS, type KeptTransferRequests } from "./transfers/requests.ts";
import { hasTransfers } from "./transfers/unfinished.ts";
import type { StorageOrder, StorageQuestion, StorageQuestions, StorageReport } from "./storageTask.ts";

interface Running {
    process: TaskProcess<StorageOrder>;
    questions: OpenQuestions;
}

/** The pause before a process that has ended unexpectedly is restarted, in milliseconds. */
const restartPause = 5000;

interface StorageStores {
    accounts: StorageAccountStore;
    azure: AzureSettingsStore;
    /** Returns the proxy of the network settings. */
    proxy: () => Promise<StorageAccess["proxy"]>;
}

interface PassedChannels {
    /** The beginning of the channels that this process answers. */
    prefix: string;
    task: "storage" | "transfers";
    /** Whether the process has work to do before the first request. */
    hasWork: (folder: string) => Promise<boolean>;
}

const passed: PassedChannels[] = [
    {
        prefix: "storage:",
        task: "storage",
        // If the file of leases can't be read, the error is reported when they are listed.
        hasWork: async (folder) =>
            (
                await createLeaseStore(folder)
                    .list()
                    .catch(() => [])
            ).length > 0,
    },
    // Transfers have their own process, so that lists don't wait while a thousand files are being sent.
    { prefix: "transfers:", task: "transfers", hasWork: hasTransfers },
];

/**
 * Answers the requests about storage in separate processes. Each starts with its first request, or immediately if there are leases to renew
 * or transfers to continue, and then runs until the program ends.
 */
export function passToStorageProcess(ipc: Ipc, processes: Processes, stores: StorageStores, userData: string): { end: () => void } {
    const ends = passed.map((channels) => passOn(ipc, processes, stores, userData, channels));
    ipc.handle<KeptTransferRequests>(KEPT_TRANSFER_CHANNELS, { any: () => hasTransfers(join(userData, "storage")) });
    return { end: () => ends.forEach((end) => end()) };
}

function passOn(
    ipc: Ipc,
    processes: Processes,
    { accounts, azure, proxy }: StorageStores,
    userData: string,
    { prefix, task, hasWork }: PassedChannels,
): () => void {
    let current: Running | undefined;
    let isEnding = false;
    const folder = join(userData, "storage");

    const answers: { [Name in keyof StorageQuestions]: (...given: never[]) => Promise<ReturnType<StorageQuestions[Name]>> } = {
        access: accounts.access,
        accessOf: accounts.accessOf,
        saveAccount: accounts.save,
        signIn: azure.signIn,
        saveSignIn: azure.saveSignIn,
        tokens: azure.tokens,
        keepTokens: azure.keepTokens,
        proxy,
    };

    async function answerQuestion({ process }: Running, { question, name, given }: StorageQuestion): Promise<void> {
        try {
            process.order({ question, answer: await answers[name](...(given as never[])) });
        } catch (error) {
            process.order({ question, failure: failureOf(error) });
        }
    }

    function take(running: Running, report: StorageReport): void {
        if ("question" in report) {
            void answerQuestion(running, report);
        } else {
            running.questions.take(report);
        }
    }

    async function whenEnded(running: Running): Promise<void> {
        const how = await running.process.ended;
        current = undefined;
        running.questions.fail(new Error(`The storage process ended unexpectedly: ${how}.`));
        if (!isEnding) {
            setTimeout(() => void startForWork(), restartPause).unref();
        }
    }

    function start(): Running {
        mkdirSync(folder, { recursive: true });
        const running: Running = { questions: new OpenQuestions(), process: processes.start(task, (report) => take(running, report)) };
        running.process.order({ folder });
        void whenEnded(running);
        return running;
    }

    async function startForWork(): Promise<void> {
        // Two processes with the same work would disturb each other.
        if ((await hasWork(folder)) && !isEnding) {
            current ??= start();
        }
    }

    void startForWork();
    ipc.pass(prefix, async (call, channel, given) => {
        const running = (current ??= start());
        const { id, answer } = running.questions.add((part) => void call.send(part));
        const cancel = (): void => running.process.order({ cancel: id });
        call.signal.addEventListener("abort", cancel);
        running.process.order({ id, channel, given });
        return answer.finally(() => call.signal.removeEventListener("abort", cancel));
    });
    return () => {
        isEnding = true;
    };
}
