/** Starts of newer builds that wait for this program to make way. */
export interface NewerStarts {
    /** `gone` settles when the waiting start has ended before its turn. */
    add(gone: Promise<unknown>): void;
    isOneWaiting(): boolean;
    onChange(listener: (isOneWaiting: boolean) => void): void;
}

export function createNewerStarts(): NewerStarts {
    const waiting = new Set<Promise<unknown>>();
    const listeners: ((isOneWaiting: boolean) => void)[] = [];
    const tell = (): void => listeners.forEach((listener) => listener(waiting.size > 0));
    return {
        add(gone) {
            waiting.add(gone);
            tell();
            void gone.finally(() => {
                waiting.delete(gone);
                tell();
            });
        },
        isOneWaiting: () => waiting.size > 0,
        onChange: (listener) => void listeners.push(listener),
    };
}
