/*
 * Encrypts a text with a passphrase and opens it again. Both directions derive a key and a check
 * value from the passphrase through scrypt; the check is stored, the key isn't. Opening first
 * validates lengths and costs, since these come from the file, then compares the check, and only
 * then decrypts. A wrong passphrase thus gives undefined, while content that fails authentication
 * throws.
 */
import { createCipheriv, createDecipheriv, randomBytes, scrypt, timingSafeEqual } from "node:crypto";

/** A text encrypted with a passphrase. All other fields are authenticated along with the content. */
export interface SealedText {
    cipher: "aes-256-gcm";
    /** The cost of trying a passphrase, in scrypt's parameters. */
    scrypt: { cost: number; blockSize: number; parallelization: number };
    /** This and the following fields are in base64. */
    salt: string;
    nonce: string;
    /** Distinguishes a wrong passphrase from damaged content. */
    check: string;
    content: string;
    tag: string;
}

/** About half a second and 128 MB. */
const costs = { cost: 1 << 17, blockSize: 8, parallelization: 1 } as const;
/** The highest costs that are accepted from a file: 256 MB and a few seconds. */
const highestCosts = { cost: 1 << 18, blockSize: 8, parallelization: 4 } as const;
const keyLength = 32;
const checkLength = 32;
const lengths = { salt: 16, nonce: 12, check: checkLength, tag: 16 } as const;

/**
 * One scrypt run yields 64 bytes: the first 32 are the key, the other 32 the check.
 */
function derive(passphrase: string, salt: Buffer, { cost, blockSize, parallelization }: SealedText["scrypt"]): Promise<[Buffer, Buffer]> {
    // scrypt needs about 128 * cost * blockSize bytes, 128 MB for 1 << 17 and 8. The limit is
    // twice that, because Node's default of 32 MB would make the call fail.
    const options = { cost, blockSize, parallelization, maxmem: 256 * cost * blockSize };
    return new Promise((resolve, reject) => {
        // Keyboards encode the same letter in different ways.
        scrypt(passphrase.normalize("NFC"), salt, keyLength + checkLength, options, (error, derived) =>
            error ? reject(error) : resolve([derived.subarray(0, keyLength), derived.subarray(keyLength)]),
        );
    });
}

/**
 * An array fixes the order of the values, so sealing and opening authenticate the same bytes
 * however the file orders its fields.
 */
const headOf = ({
    cipher,
    scrypt: { cost, blockSize, parallelization },
    salt,
    nonce,
    check,
}: Omit<SealedText, "content" | "tag">): Buffer =>
    Buffer.from(JSON.stringify([cipher, cost, blockSize, parallelization, salt, nonce, check]));

export async function seal(text: string, passphrase: string): Promise<SealedText> {
    // Salt and nonce are new for each export, since AES-GCM must not use a nonce twice with the
    // same key.
    const salt = randomBytes(lengths.salt);
    const nonce = randomBytes(lengths.nonce);
    const [key, check] = await derive(passphrase, salt, costs);
    const head = {
        cipher: "aes-256-gcm",
        scrypt: costs,
        salt: salt.toString("base64"),
        nonce: nonce.toString("base64"),
        check: check.toString("base64"),
    } as const;
    const cipher = createCipheriv(head.cipher, key, nonce).setAAD(headOf(head));
    const content = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    return { ...head, content: content.toString("base64"), tag: cipher.getAuthTag().toString("base64") };
}

const altered = (): Error => new Error("The file was altered or damaged after its export. Nothing in it can be imported: export it again.");

function bytesOf(sealed: SealedText, name: keyof typeof lengths): Buffer {
    const bytes = Buffer.from(String(sealed[name]), "base64");
    // Decoding base64 skips invalid characters instead of throwing, so damage may show only in the
    // length.
    if (bytes.length !== lengths[name]) {
        throw altered();
    }
    return bytes;
}

function checkedCosts({ scrypt: asked }: SealedText): SealedText["scrypt"] {
    for (const [name, highest] of Object.entries(highestCosts)) {
        const value = (asked as Record<string, unknown> | undefined)?.[name];
        if (!Number.isInteger(value) || (value as number) < 1) {
            throw altered();
        }
        if ((value as number) > highest) {
            throw new Error(
                `Opening this file would take too much time or memory: its ${name} is ${String(value)}; the limit is ${highest}.`,
            );
        }
    }
    // scrypt requires a power of two above 1. Such a number shares no bit with its predecessor: 8
    // & 7 is 0, but 6 & 5 is 4.
    if (asked.cost < 2 || (asked.cost & (asked.cost - 1)) !== 0) {
        throw altered();
    }
    return asked;
}

/** Returns undefined if the passphrase is wrong. Throws if the text was altered. */
export async function unseal(sealed: SealedText, passphrase: string): Promise<string | undefined> {
    const [salt, nonce, check, tag] = (["salt", "nonce", "check", "tag"] as const).map((name) => bytesOf(sealed, name)) as [
        Buffer,
        Buffer,
        Buffer,
        Buffer,
    ];
    const [key, expected] = await derive(passphrase, salt, checkedCosts(sealed));
    // timingSafeEqual throws if the lengths differ; bytesOf has already ensured 32 bytes.
    if (!timingSafeEqual(check, expected)) {
        return undefined;
    }
    try {
        const cipher = createDecipheriv("aes-256-gcm", key, nonce, { authTagLength: lengths.tag }).setAAD(headOf(sealed)).setAuthTag(tag);
        // final() throws if the tag doesn't fit the content and head, so no text is returned
        // before it has been authenticated.
        return Buffer.concat([cipher.update(String(sealed.content), "base64"), cipher.final()]).toString("utf8");
    } catch {
        throw altered();
    }
}
