import type { ReactNode } from "react";
import { createPortal } from "react-dom";
import { create } from "zustand";
import { Icon } from "./Icon.tsx";
import { Track } from "./Signs.tsx";

interface Toast {
    id: number;
    text: string;
    failed?: boolean;
    /** A button to undo it or to continue. */
    action?: { label: string; run: () => void };
    /** The progress of running work, from 0 to 1. The message stays until the work removes it. */
    share?: number;
}

const useToasts = create<{ toasts: Toast[] }>(() => ({ toasts: [] }));
/** In addition to running work, which always stays. */
const mostToasts = 5;
const isWork = ({ share }: Toast): boolean => share !== undefined;
/** In milliseconds. */
const quickWork = 300;
let lastId = 0;

const dismiss = (id: number): void => useToasts.setState(({ toasts }) => ({ toasts: toasts.filter((toast) => toast.id !== id) }));

/**
 * Shows a message at the edge of the window. Good news disappears by itself, while failures stay until they are closed. Returns a function
 * that removes the message.
 */
export function tell(text: string, more: Pick<Toast, "failed" | "action"> = {}): () => void {
    const id = ++lastId;
    // A repeated message replaces the earlier one.
    const others = (toasts: Toast[]): Toast[] => toasts.filter((toast) => toast.text !== text || toast.action);
    useToasts.setState(({ toasts }) => {
        const works = toasts.filter(isWork);
        const news = others(toasts.filter((toast) => !isWork(toast)));
        return { toasts: [...works, ...news.slice(1 - mostToasts), { id, text, ...more }] };
    });
    return () => dismiss(id);
}

const keptFree = new Set<HTMLElement>();

/** Moves the messages above all panels. If one of them changes its size, the ones above it move. */
function placeToasts(): void {
    const heights = [...keptFree].map((panel) => {
        const { top, height } = panel.getBoundingClientRect();
        // Hidden panels have no height.
        return height > 0 ? window.innerHeight - top : 0;
    });
    document.body.style.setProperty("--kept-free", `${Math.max(0, ...heights)}px`);
}

/** For the `ref` of a panel at the window's lower edge. Messages appear above it, so that they don't cover its buttons. */
export function keepFree(panel: HTMLElement): () => void {
    const observer = new ResizeObserver(placeToasts);
    keptFree.add(panel);
    observer.observe(panel);
    return () => {
        observer.disconnect();
        keptFree.delete(panel);
        placeToasts();
    };
}

export interface ShownWork {
    update: (text: string, share: number) => void;
    end: () => void;
}

/** Whether long work is running, such as writing a file. */
export const isWorkShown = (): boolean => useToasts.getState().toasts.some(isWork);

/** Shows long work, with a button to cancel it. Quick work ends before anything appears. */
export function tellWork(text: string, cancel: () => void): ShownWork {
    const id = ++lastId;
    let shown: Toast = { id, text, share: 0, action: { label: "Cancel", run: cancel } };
    const put = (): void => useToasts.setState(({ toasts }) => ({ toasts: [...toasts.filter((toast) => toast.id !== id), shown] }));
    let timer: ReturnType<typeof setTimeout> | undefined = setTimeout(() => {
        timer = undefined;
        put();
    }, quickWork);
    return {
        update(text, share) {
            shown = { ...shown, text, share };
            if (timer === undefined) {
                useToasts.setState(({ toasts }) => ({ toasts: toasts.map((toast) => (toast.id === id ? shown : toast)) }));
            }
        },
        end() {
            clearTimeout(timer);
            dismiss(id);
        },
    };
}

function ToastView({ toast: { id, text, failed, action, share } }: { toast: Toast }): ReactNode {
    return (
        // The duration is an animation, which is paused while the pointer or the focus is on any message.
        <div className="toast" data-stays={failed || share !== undefined} onAnimationEnd={() => dismiss(id)}>
            {failed && <Icon name="failed" label="Failed" />}
            <span>
                {text}
                {share !== undefined && <Track share={share} label={text} />}
            </span>
            {action && (
                <button
                    type="button"
                    className="quiet-button"
                    onClick={() => {
                        dismiss(id);
                        action.run();
                    }}
                >
                    {action.label}
                </button>
            )}
            {failed && (
                <button type="button" className="icon-button" aria-label="Close this message" onClick={() => dismiss(id)}>
                    <Icon name="close" />
                </button>
            )}
        </div>
    );
}

/**
 * Part of the page from the start, since a live region that is added with its text isn't read aloud. It comes after the dialogs, so that it
 * is above them. The explicit `aria-live` keeps an open dialog from hiding it.
 */
export function Toasts(): ReactNode {
    const { toasts } = useToasts();
    return createPortal(
        // Keeps a click on a message from counting as a click outside a dialog, which would close the dialog.
        <div className="toasts" role="status" aria-live="polite" aria-label="Messages" onPointerDown={(event) => event.stopPropagation()}>
            {toasts.map((toast) => (
                <ToastView key={toast.id} toast={toast} />
            ))}
        </div>,
        document.body,
    );
}
