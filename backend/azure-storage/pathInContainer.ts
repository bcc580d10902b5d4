/** The path of a blob by its address, where it lies in this container. An emulator's addresses have the account in front. */
export function pathInContainer(container: string, address: string): string | undefined {
    const start = `${new URL(container).pathname}/`;
    const path = URL.canParse(address) ? new URL(address).pathname : "";
    return path.startsWith(start) ? decodeURIComponent(path.slice(start.length)) : undefined;
}
