/** An answer's bytes, of which `length` are expected. There may be fewer. They come into `bytes`, if that is given. */
export async function bytesOf(
    answer: NodeJS.ReadableStream,
    length: number,
    bytes: Buffer = Buffer.allocUnsafe(length),
): Promise<Uint8Array> {
    let end = 0;
    for await (const part of answer as AsyncIterable<Buffer>) {
        end += part.copy(bytes, end);
    }
    return bytes.subarray(0, end);
}
