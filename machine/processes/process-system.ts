import { spawn } from 'node:child_process';
import type { Spawn } from './spawn-process.ts';

/** What starting and ending processes needs of the operating system. */
export interface ProcessSystem {
  platform: NodeJS.Platform;
  spawn: Spawn;
  /** A negative target is a process group; signal 0 only asks. False when the target is gone. */
  signal(target: number, signal: NodeJS.Signals | 0): boolean;
}

export const thisSystem: ProcessSystem = {
  platform: process.platform,
  spawn,
  signal(target, signal) {
    try {
      return process.kill(target, signal);
    } catch {
      return false;
    }
  },
};

const toolTimeoutMs = 20_000;

/** Runs one of the system's own tools to its end. Gives nothing when it could not start or was timed out. */
export function runSystemTool(system: ProcessSystem, command: string, args: string[]): Promise<string | undefined> {
  return new Promise((resolve) => {
    const child = system.spawn(command, args, {
      stdio: ['ignore', 'pipe', 'ignore'],
      windowsHide: true,
      timeout: toolTimeoutMs,
      killSignal: 'SIGKILL',
    });
    let output = '';
    child.stdout?.setEncoding('utf8').on('data', (chunk: string) => {
      output += chunk;
    });
    child.on('error', () => resolve(undefined));
    child.on('close', (code) => resolve(code === null ? undefined : output));
  });
}
