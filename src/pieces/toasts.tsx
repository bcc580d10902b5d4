import type { ReactNode } from "react";
import { createPortal } from "react-dom";
import { create } from "zustand";
import { Icon } from "./Icon.tsx";
import { Track } from "./Signs.tsx";

interface Toast {
    id: number;
    text: string;
    failed?: boolean;
    /** A way back, or a way on. */
    action?: { label: string; run: () => void };
    /** How far something under way is, from 0 to 1. It stays until its work takes it away. */
    share?: number;
}

const useToasts = create<{ toasts: Toast[] }>(() => ({ toasts: [] }));
/** Besides the works under way, which all stay. */
const mostToasts = 5;
const isWork = ({ share }: Toast): boolean => share !== undefined;
/** In milliseconds. */
const quickWork = 300;
let lastId = 0;

const dismiss = (id: number): void => useToasts.setState(({ toasts }) => ({ toasts: toasts.filter((toast) => toast.id !== id) }));

/** Tells what has happened, at the window's edge. Good news leaves by itself; what failed stays until it is closed. Returns what takes it away. */
export function tell(text: string, more: Pick<Toast, "failed" | "action"> = {}): () => void {
    const id = ++lastId;
    // The same news once more takes the place of the old.
    const others = (toasts: Toast[]): Toast[] => toasts.filter((toast) => toast.text !== text || toast.action);
    useToasts.setState(({ toasts }) => {
        const works = toasts.filter(isWork);
        const news = others(toasts.filter((toast) => !isWork(toast)));
        return { toasts: [...works, ...news.slice(1 - mostToasts), { id, text, ...more }] };
    });
    return () => dismiss(id);
}

/** How far panels reach up from the window's lower edge; those that nobody sees have 0. In pixels. */
const keptFree = new Map<HTMLElement, number>();

/** As the `ref` of a panel at the window's lower edge: messages stand above it, and leave its buttons free. */
export function keepFree(panel: HTMLElement): () => void {
    const place = (height: number): void => {
        keptFree.set(panel, height);
        document.body.style.setProperty("--kept-free", `${Math.max(...keptFree.values())}px`);
    };
    const observer = new ResizeObserver(() => {
        const { top, height } = panel.getBoundingClientRect();
        place(height > 0 ? window.innerHeight - top : 0);
    });
    observer.observe(panel);
    return () => {
        observer.disconnect();
        place(0);
        keptFree.delete(panel);
    };
}

export interface ShownWork {
    update: (text: string, share: number) => void;
    end: () => void;
}

/** Whether there is work that lasts, say a file that is written. */
export const isWorkShown = (): boolean => useToasts.getState().toasts.some(isWork);

/** Shows work that lasts, with a way to end it. Quick work is over before anything shows. */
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
        // Its time is an animation, which stands still while the pointer or the focus is on any of them.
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
 * Stands in the page from its start, for a live region that comes with its text isn't read aloud. It stands beside the
 * dialogs, so that it is above them, and says `aria-live` in so many words, which keeps an open dialog from hiding it.
 */
export function Toasts(): ReactNode {
    const { toasts } = useToasts();
    return createPortal(
        // A click that ends here is none outside of a dialog, and doesn't close it.
        <div className="toasts" role="status" aria-live="polite" aria-label="Messages" onPointerDown={(event) => event.stopPropagation()}>
            {toasts.map((toast) => (
                <ToastView key={toast.id} toast={toast} />
            ))}
        </div>,
        document.body,
    );
}
