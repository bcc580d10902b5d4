import { create } from "zustand";
import { CHAT_CHANNELS, type ChatMessage, type ChatRequests } from "../../backend/ai-chat/requests.ts";
import { backend } from "../backend/index.ts";
import { onTabClosed, readTabText, setTabSubject, writeTabText } from "../stores/workspaceStore.ts";
import { emptyConversation, end, follow, type Conversation } from "./conversation.ts";

const requests = backend.client<ChatRequests>(CHAT_CHANNELS);

/** The conversations that have been shown since the start, by tab. They are saved as the texts of these tabs. */
const useChats = create<{ chats: ReadonlyMap<string, Conversation> }>(() => ({ chats: new Map() }));

/** Functions that stop the agent, by tab. */
const answering = new Map<string, () => void>();

/** Returns undefined until the conversation has been read. */
export const useConversation = (id: string): Conversation | undefined => useChats(({ chats }) => chats.get(id));

const put = (id: string, conversation: Conversation): void =>
    useChats.setState(({ chats }) => ({ chats: new Map(chats).set(id, conversation) }));

const save = (id: string, conversation: Conversation): void =>
    writeTabText(id, () => JSON.stringify(useChats.getState().chats.get(id) ?? conversation));

/** In milliseconds. An answer arrives in many small pieces, and each save writes the complete conversation. */
const saveEvery = 500;
const toSave = new Map<string, ReturnType<typeof setTimeout>>();

/** If the tab has been closed, nothing changes. */
function change(id: string, how: (conversation: Conversation) => Conversation, isPiece = false): void {
    const before = useChats.getState().chats.get(id);
    if (!before) {
        return;
    }
    const conversation = how(before);
    put(id, conversation);
    if (!isPiece) {
        save(id, conversation);
    } else if (!toSave.has(id)) {
        toSave.set(
            id,
            setTimeout(() => {
                toSave.delete(id);
                change(id, (latest) => latest);
            }, saveEvery),
        );
    }
}

function restored(text: string): Conversation {
    if (text === "") {
        return emptyConversation;
    }
    let saved: Conversation;
    try {
        saved = JSON.parse(text) as Conversation;
    } catch {
        return end(emptyConversation, "The saved conversation can't be read, so a new one starts.", true);
    }
    return saved.isAnswering
        ? end(saved, "The answer is incomplete because its tab or Pelquin was closed. Send a message to continue.")
        : saved;
}

export async function loadConversation(id: string): Promise<void> {
    if (!useChats.getState().chats.has(id)) {
        const conversation = restored(await readTabText(id));
        if (!useChats.getState().chats.has(id)) {
            put(id, conversation);
        }
    }
}

/** The tab strip cuts long questions anyway. This limit avoids saving them twice. */
const longestSubject = 80;

export async function sendMessage(id: string, message: Pick<ChatMessage, "text" | "connection" | "database">): Promise<void> {
    const before = useChats.getState().chats.get(id) ?? emptyConversation;
    if (before.entries.length === 0) {
        setTabSubject(id, message.text.trim().replaceAll(/\s+/g, " ").slice(0, longestSubject));
    }
    change(id, ({ entries, agentId }) => ({
        agentId,
        isAnswering: true,
        entries: [...entries, { kind: "question", text: message.text }],
    }));
    // An agent may take some seconds to end after its answer. The next message doesn't wait for that.
    const isLatest = (): boolean => answering.get(id) === stop;
    const answer = requests
        .send({ ...message, chat: id, conversation: before.agentId })
        .onPart((event) => isLatest() && change(id, (conversation) => follow(conversation, event), event.kind === "text"));
    let isStopped = false;
    const stop = (): void => {
        isStopped = true;
        answer.cancel();
    };
    answering.set(id, stop);
    let failure: string | undefined;
    try {
        await answer;
    } catch (error) {
        failure = (error as Error).message;
    }
    if (!isLatest()) {
        return;
    }
    answering.delete(id);
    if (useChats.getState().chats.get(id)?.isAnswering) {
        change(id, (conversation) => end(conversation, isStopped ? "Stopped." : failure, !isStopped));
    }
}

export const isAnswering = (id: string): boolean => answering.has(id);

export const stopAnswer = (id: string): void => answering.get(id)?.();

/** For the page of a result, which may ask for more rows. */
export const callTool = (chat: string, tool: string, given: Record<string, unknown>): Promise<Record<string, unknown>> =>
    requests.callTool(chat, tool, given);

onTabClosed(({ id }) => {
    stopAnswer(id);
    useChats.setState(({ chats }) => ({ chats: new Map([...chats].filter(([other]) => other !== id)) }));
});
