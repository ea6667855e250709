import { readdirSync, readFileSync } from 'node:fs';

export interface SeenProcess {
  pid: number;
  command: string;
  environment: string;
}

/** Whatever runs with the home folder of the runtime on `data`, also after its parent has gone. Linux only. */
export function processesIn(data: string): SeenProcess[] {
  const pids = readdirSync('/proc').filter((name) => /^\d+$/.test(name));
  return pids.flatMap((pid) => {
    try {
      const read = (name: string) => readFileSync(`/proc/${pid}/${name}`, 'utf8').replaceAll('\0', ' ');
      const environment = read('environ');
      return environment.includes(`HOME=${data}`) ? [{ pid: Number(pid), command: read('cmdline'), environment }] : [];
    } catch {
      return [];
    }
  });
}

export function killAll(processes: SeenProcess[]): void {
  for (const { pid } of processes) {
    try {
      process.kill(pid, 'SIGKILL');
    } catch {
      // It ended with its parent.
    }
  }
}
