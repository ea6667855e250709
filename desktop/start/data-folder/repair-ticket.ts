import { lstatSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { randomSymbols } from '../../../common/ids.ts';
import { asNumber, asObject, tryParseJson } from '../../../common/json.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';

/** What the repair screen wants done with the data folder while no process has it: at the next start. */
export type RepairTicket = { restore: true; appSchema: number } | { restore?: undefined; schema?: number };

const goodForMs = 10 * minuteMs;
const maxBytes = 1024;

/** Gives the ticket's id, for the next start's command line. */
export function writeTicket(dataDir: string, version: string, ticket: RepairTicket): string {
  const id = randomSymbols();
  writeFileAtomic(fileOf(dataDir, id), JSON.stringify(dropUndefined({ version, at: Date.now(), ...ticket })));
  return id;
}

/** A ticket is good once, for a short time, and for the version that wrote it. */
export function takeTicket(dataDir: string, version: string, id: string, now: number): RepairTicket | undefined {
  if (!/^[a-z0-9]{6,40}$/i.test(id)) return undefined;
  const file = fileOf(dataDir, id);
  const status = attempt(() => lstatSync(file));
  if (!status?.isFile() || status.size > maxBytes) return undefined;
  const ticket = asObject(tryParseJson(readFileSync(file, 'utf8')));
  const at = asNumber(ticket.at);
  const isGood = ticket.version === version && at !== undefined && now - at <= goodForMs;
  rmSync(file);
  if (!isGood) return undefined;
  const appSchema = asNumber(ticket.appSchema);
  if (ticket.restore !== true) return { schema: asNumber(ticket.schema) };
  return appSchema === undefined ? undefined : { restore: true, appSchema };
}

function fileOf(dataDir: string, id: string): string {
  return join(dataDir, `repair-ticket-${id}.json`);
}
