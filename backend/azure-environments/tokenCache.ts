import type { IdentityPlugin } from "@azure/identity";

export interface TokenKeeper {
    tokens(signIn: string): Promise<string | undefined>;
    keepTokens(signIn: string, tokens: string): Promise<void>;
}

/** What the sign-in's package gives to its cache. */
interface CacheAccess {
    cacheHasChanged: boolean;
    tokenCache: { serialize(): string; deserialize(text: string): void };
}

interface CacheControl {
    cachePluginControl: {
        setPersistence(
            persistence: (options: { name: string }) => Promise<{
                beforeCacheAccess(access: CacheAccess): Promise<void>;
                afterCacheAccess(access: CacheAccess): Promise<void>;
            }>,
        ): void;
    };
}

/** What lasts longer than an hour. Keyrings are made for short texts. */
function lasting(tokens: string): string {
    const { Account, RefreshToken, AppMetadata } = JSON.parse(tokens) as Record<string, unknown>;
    return JSON.stringify({ Account, RefreshToken, AppMetadata });
}

/** Keeps the tokens of each sign-in by its id: all of them in this process, and those that last where the other secrets are. */
export function createTokenCache(keeper: TokenKeeper) {
    const known = new Map<string, string>();
    const kept = new Map<string, string>();
    let isInUse = false;

    async function keep(id: string): Promise<void> {
        const tokens = lasting(known.get(id) ?? "{}");
        if (kept.get(id) !== tokens) {
            kept.set(id, tokens);
            await keeper.keepTokens(id, tokens);
        }
    }

    const plugin: IdentityPlugin = (context) =>
        (context as CacheControl).cachePluginControl.setPersistence(async ({ name: id }) => ({
            async beforeCacheAccess({ tokenCache }) {
                if (!known.has(id)) {
                    const tokens = await keeper.tokens(id);
                    if (tokens !== undefined) {
                        known.set(id, tokens);
                        kept.set(id, tokens);
                    }
                }
                const tokens = known.get(id);
                if (tokens !== undefined) {
                    tokenCache.deserialize(tokens);
                }
            },
            async afterCacheAccess({ cacheHasChanged, tokenCache }) {
                if (cacheHasChanged) {
                    known.set(id, tokenCache.serialize());
                    // Those of a sign-in under way are kept when it is done: the person may yet cancel it.
                    if (kept.has(id)) {
                        await keep(id);
                    }
                }
            },
        }));

    return {
        /** Those of a sign-in under way, whose name is given up. */
        async keepAs(id: string, cacheName: string): Promise<void> {
            const tokens = known.get(cacheName);
            known.delete(cacheName);
            if (tokens !== undefined) {
                known.set(id, tokens);
                await keep(id);
            }
        },
        forget(id: string): void {
            known.delete(id);
            kept.delete(id);
        },
        use(vendor: typeof import("@azure/identity")): void {
            if (!isInUse) {
                isInUse = true;
                vendor.useIdentityPlugin(plugin);
            }
        },
    };
}
