import type { RelayState } from '../../../../../common/devices/relay-state.ts';

/** The line for a terminal of the PC on which the meeting server lies. */
export function meetCommand({ program, file }: NonNullable<RelayState['meet']>): string {
  if (program.includes('\\')) return `$env:RELAY_PORT='8787'; & "${program}" "${file}"`;
  const quoted = (path: string) => `'${path.replaceAll("'", "'\\''")}'`;
  return `RELAY_PORT=8787 ${quoted(program)} ${quoted(file)}`;
}
