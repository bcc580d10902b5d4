/** Names a managed disk or a snapshot. */
export interface AzureDiskReference {
    kind: "disk" | "snapshot";
    subscriptionId: string;
    resourceGroup: string;
    name: string;
}

/**
 * The parts go in exactly as given. A snapshot named `daily` ends the path with
 * `/snapshots/daily`, a disk with `/disks/daily`.
 */
export function azureDiskResourceId({ kind, subscriptionId, resourceGroup, name }: AzureDiskReference): string {
    const type = kind === "disk" ? "disks" : "snapshots";
    return `/subscriptions/${subscriptionId}/resourceGroups/${resourceGroup}/providers/Microsoft.Compute/${type}/${name}`;
}
