import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { asObject, asText } from '../../../common/json.ts';
import type { StartNotice } from '../../../common/records/system-info.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import type { Services } from '../../services.ts';
import { readInstall, removeInstall, systemNamespace } from '../../storage/installs/install-record.ts';
import { installOutcome } from './install-outcome.ts';

type Words = Omit<StartNotice, 'id' | 'at'>;

const blockedText = ': Windows Smart App Control blocked its setup (Tamsel is not code-signed yet)';

const atPc = true;
const keyInFileText =
  'This PC has no keyring · the key to your passwords lies in Tamsel’s data folder, where your other programs can read it';

export function lastRunVersion({ kv }: Services): string | undefined {
  const version = kv.get(systemNamespace, 'version');
  return typeof version === 'string' ? version : undefined;
}

export function readStartNotice({ kv }: Services): StartNotice | undefined {
  return kv.get<StartNotice | null>(systemNamespace, 'startNotice') ?? undefined;
}

/** Settles what the last start left: afterwards this version is the one that ran last, and no install is pending. */
export function storeStartNotice(
  services: Services,
  version: string,
  interrupted: number,
  continued: number,
): StartNotice | undefined {
  const { kv, db } = services;
  const at = services.clock.now();
  const words = noticeWords(services, version, interrupted, `${countOf(continued, 'task')} continued`);
  const notice = words && { id: `start:${at}`, ...words, at };
  db.tx(() => {
    if (notice) kv.set(systemNamespace, 'startNotice', notice, at);
    else kv.delete(systemNamespace, 'startNotice');
    kv.set(systemNamespace, 'version', version, at);
    removeInstall(services);
  });
  return notice;
}

function noticeWords(services: Services, version: string, interrupted: number, tail: string): Words | undefined {
  const install = readInstall(services);
  const outcome = install && installOutcome(services, install, version);
  if (outcome === 'reinstalled') return { text: `Reinstalled ${version} · ${tail}` };
  if (outcome === 'failed' || outcome === 'blocked') {
    const to = install?.to;
    const why = outcome === 'blocked' ? blockedText : '';
    return { text: `The update${to ? ` to ${to}` : ''} did not install${why} · still on ${version}`, failed: true, to };
  }
  const secretsFile = secretsToImport(services);
  if (secretsFile) {
    return { text: `Passwords and keys cannot be read on this PC · import ${secretsFile} in Settings › Secrets`, atPc };
  }
  const previous = lastRunVersion(services) ?? version;
  if (outcome === 'landed' || previous !== version) return { text: `Updated to ${version} · ${tail}` };
  if (interrupted > 0) return { text: `Restarted after an interruption · ${tail}` };
  return firstKeyInFile(services) ? { text: keyInFileText, atPc } : undefined;
}

function firstKeyInFile({ host, kv, clock }: Services): boolean {
  return host.keyInFile === true && kv.insert(systemNamespace, 'keyInFileTold', true, clock.now());
}

/** A vault opens only on its own PC. An exported company brings the values in a file of their own. */
function secretsToImport({ paths, secrets }: Services): string | undefined {
  const { from } = asObject(readJsonFile(join(paths.data, 'restore-result.json')));
  const file = join(asText(from), 'secrets.csv');
  return from && existsSync(file) && secrets.list().some(({ unreadable }) => unreadable) ? file : undefined;
}
