import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';

export type Spawn = (command: string, args: readonly string[], options: SpawnOptions) => ChildProcess;

/** For programs that live on without a lease, such as the person's own browser. Never through a shell. */
export function spawnProcess(command: string, args: readonly string[], options: SpawnOptions = {}): ChildProcess {
  return spawn(command, args, { ...options, shell: false, windowsHide: false });
}
