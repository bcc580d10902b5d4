/** Returns the path of a blob from its address, if it is in this container. An emulator's addresses begin with the account. */
export function pathInContainer(container: string, address: string): string | undefined {
    const start = `${new URL(container).pathname}/`;
    const path = URL.canParse(address) ? new URL(address).pathname : "";
    return path.startsWith(start) ? decodeURIComponent(path.slice(start.length)) : undefined;
}
