/** An answer's bytes, of which `length` are expected. There may be fewer. */
export async function bytesOf(answer: NodeJS.ReadableStream, length: number): Promise<Uint8Array> {
    const bytes = Buffer.allocUnsafe(length);
    let end = 0;
    for await (const part of answer as AsyncIterable<Buffer>) {
        end += part.copy(bytes, end);
    }
    return bytes.subarray(0, end);
}
