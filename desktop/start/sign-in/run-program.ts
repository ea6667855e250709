import { spawn } from 'node:child_process';
import { minuteMs } from '../../../common/time/durations.ts';
import type { ProgramEnd } from './launcher-context.ts';

/** Runs one of the system's tools to its end. */
export function runProgram(program: string, args: string[], timeout = minuteMs): Promise<ProgramEnd> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true, timeout });
    const said = { output: '', errors: '' };
    child.stdout.setEncoding('utf8').on('data', (text: string) => (said.output += text));
    child.stderr.setEncoding('utf8').on('data', (text: string) => (said.errors += text));
    child.on('error', (error) => resolve({ output: '', errors: error.message }));
    child.on('close', (code) => resolve({ ...said, code: code ?? undefined }));
  });
}
