import type { SecretQuestion } from "../../backend/connections/requests.ts";
import { askValues, type Field } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { connectionOf, connectionRequests, useConnectionStore } from "./connectionStore.ts";

async function put({ connection: id, why, password, tunnel }: SecretQuestion, signal: AbortSignal): Promise<void> {
    const { name = "this connection", user } = connectionOf(id) ?? {};
    const fields: Field[] = [
        ...tunnel.map((server) => ({ name: server, label: `SSH, ${server.replace(/^@/, "")}`, isSecret: true })),
        ...(password ? [{ name: "password", label: user ? `Password of ${user}` : "Password", isSecret: true }] : []),
    ];
    const given = await askValues({
        title: `What is the password for ${name}?`,
        text: why,
        fields,
        stay: "Don't connect",
        next: "Connect",
        signal,
    });
    if (signal.aborted) {
        return;
    }
    const secrets = given && {
        ...(password && { password: given.get("password") }),
        tunnel: Object.fromEntries(tunnel.map((server) => [server, given.get(server) ?? ""])),
    };
    await connectionRequests.answer(id, secrets ?? null);
}

/** Asks the user for the passwords that the back end needs, until the window ends. */
export function answerSecretQuestions(): void {
    const open = new Map<string, AbortController>();
    useConnectionStore.subscribe(({ questions }) => {
        for (const [id, asked] of open) {
            if (!questions.some(({ connection }) => connection === id)) {
                asked.abort();
                open.delete(id);
            }
        }
        for (const question of questions.filter(({ connection }) => !open.has(connection))) {
            const asked = new AbortController();
            open.set(question.connection, asked);
            put(question, asked.signal).catch((error: Error) => tell(error.message, { failed: true }));
        }
    });
}
