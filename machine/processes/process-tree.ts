import { type ProcessSystem, runSystemTool } from './process-system.ts';

interface ListedProcess {
  pid: number;
  parent: number;
  name: string;
  /** Windows only. */
  created?: number;
  /** Everywhere but on Windows. */
  group?: number;
}

const windowsListing =
  "Get-CimInstance Win32_Process | ForEach-Object { '{0} {1} {2} {3}' -f $_.ProcessId, $_.ParentProcessId, ([DateTimeOffset]$_.CreationDate).ToUnixTimeMilliseconds(), $_.Name }";

// Linux cuts process names at 15 characters, hence "chromium-browse".
const browserName =
  /^(chrome|chromium(-browser?)?|msedge|(firefox|librewolf|waterfox|zen)(-bin|-esr)?|brave(-browser)?|opera|vivaldi(-bin)?|arc)(\.exe)?$/i;

/** Empty when the processes cannot be listed. */
export async function listProcesses(system: ProcessSystem): Promise<ListedProcess[]> {
  const windows = system.platform === 'win32';
  const listing = windows
    ? runSystemTool(system, 'powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', windowsListing])
    : runSystemTool(system, 'ps', ['-A', '-o', 'pid=,ppid=,pgid=,comm=']);
  const output = (await listing.catch(() => undefined)) ?? '';
  return output.split('\n').flatMap((line) => {
    const [, pid, parent, third, name] = /^(\d+)\s+(\d+)\s+(\d+)\s+(.+)$/.exec(line.trim()) ?? [];
    return name
      ? { pid: Number(pid), parent: Number(parent), name, [windows ? 'created' : 'group']: Number(third) }
      : [];
  });
}

/** When each process began, by the clock as it stands now. Empty when the system does not say. */
export async function processStarts(system: ProcessSystem): Promise<Map<number, { parent: number; start: number }>> {
  if (system.platform === 'win32') {
    const list = await listProcesses(system);
    return new Map(list.map(({ pid, parent, created = 0 }) => [pid, { parent, start: created }]));
  }
  const said = await runSystemTool(system, 'env', ['LC_ALL=C', 'ps', '-A', '-o', 'pid=,ppid=,lstart=']);
  const lines = (said ?? '').matchAll(/^ *(\d+) +(\d+) +(\S.*)$/gm);
  return new Map(
    [...lines].map(([, pid, parent, start = '']) => [
      Number(pid),
      { parent: Number(parent), start: Date.parse(start) },
    ]),
  );
}

/** The root and what descends from it, but for browsers and what descends from them. */
export function treeWithoutBrowsers(list: ListedProcess[], root: number): number[] {
  const leftOfGroup = list.some(({ pid }) => pid === root) ? [] : list.filter(({ group }) => group === root);
  const tree = withDescendants(list, [root, ...leftOfGroup.map(({ pid }) => pid)]);
  const browsers = list.filter(({ pid, name }) => tree.has(pid) && browserName.test(name)).map(({ pid }) => pid);
  const spared = withDescendants(list, browsers);
  return [...tree].filter((pid) => !spared.has(pid));
}

/** The members of a process group, and what they started in groups of its own. */
export function groupWithDescendants(list: ListedProcess[], group: number): number[] {
  return [
    ...withDescendants(
      list,
      list.filter((entry) => entry.group === group).map(({ pid }) => pid),
    ),
  ];
}

/** Browsers too. */
export function withDescendants(list: ListedProcess[], roots: number[]): Set<number> {
  const found = new Set(roots);
  for (const pid of found) {
    // Windows reuses ids: a process older than its "parent" belongs to an earlier holder of that id.
    const since = list.find((entry) => entry.pid === pid)?.created ?? 0;
    for (const entry of list) if (entry.parent === pid && (entry.created ?? 0) >= since) found.add(entry.pid);
  }
  return found;
}
