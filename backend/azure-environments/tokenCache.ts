import type { IdentityPlugin } from "@azure/identity";

export interface TokenKeeper {
    tokens(signIn: string): Promise<string | undefined>;
    keepTokens(signIn: string, tokens: string): Promise<void>;
}

/** The parts that we use of what the sign-in package passes to its cache plugin. */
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

/** The tokens that last longer than an hour. Keyrings are made for short texts. */
function lasting(tokens: string): string {
    const { Account, RefreshToken, AppMetadata } = JSON.parse(tokens) as Record<string, unknown>;
    return JSON.stringify({ Account, RefreshToken, AppMetadata });
}

/** Caches all tokens of each sign-in in this process, and saves the lasting ones in the keyring. */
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
                    // The tokens of a sign-in in progress are saved when it is complete: the user may still cancel it.
                    if (kept.has(id)) {
                        await keep(id);
                    }
                }
            },
        }));

    return {
        /** Saves the tokens of a completed sign-in under its id, and drops its temporary name. */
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
