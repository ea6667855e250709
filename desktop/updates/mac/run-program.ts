import { execFile } from 'node:child_process';

export interface ProgramResult {
  code: number;
  stdout: string;
  stderr: string;
  timedOut?: boolean;
}

export type RunProgram = (program: string, args: string[], limitMs: number) => Promise<ProgramResult>;

export const runProgram: RunProgram = (program, args, timeout) =>
  new Promise((resolve) => {
    execFile(program, args, { timeout }, (error, stdout, stderr) => {
      const code = error ? (typeof error.code === 'number' ? error.code : 1) : 0;
      resolve({ code, stdout, stderr: stderr || (error?.message ?? ''), timedOut: error?.killed });
    });
  });
