import type { Stats } from 'node:fs';
import { stat } from 'node:fs/promises';
import { posix, win32 } from 'node:path';
import { fileURLToPath } from 'node:url';
import { dropUndefined } from '../../../../common/columns.ts';
import type { Evidence } from '../../../../common/records/task.ts';
import { byteSizeText, mebibyte } from '../../../../common/sizes.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { asOnDisk } from '../../../../machine/files/as-on-disk.ts';

const timeoutMs = 8000;
const headers = { 'user-agent': 'Mozilla/5.0 (Tamsel evidence check)', accept: '*/*' };
/** These answer "not found" for a page that is only private. */
const codeHosts =
  /(^|\.)(github\.com|githubusercontent\.com|gitlab\.com|bitbucket\.org|dev\.azure\.com|visualstudio\.com)$/;

const lineSuffix = /(:\d+(:\d+)?|#L\d+(-L?\d+)?)$/;
const windowsRoot = /^([a-z]:[\\/]|\\\\)/i;
const maxTargets = 8;

export interface EvidenceCheck extends EvidenceTarget, Pick<Finding, 'ok'> {
  line: string;
}

interface Outside extends FileSystem {
  fetch: typeof fetch;
}

/** Looks whether the files and links that a result cites exist. A bad target gives a line, never an error. */
export class EvidenceChecker {
  readonly #outside: Outside;

  constructor(given: Partial<Outside> = {}) {
    this.#outside = {
      fetch,
      stat: (path) => stat(asOnDisk(path)).catch(() => undefined),
      platform: process.platform,
      ...given,
    };
  }

  /** `workspace` is where relative paths begin. */
  check(
    items: readonly Evidence[],
    { workspace, signal }: { workspace?: string; signal?: AbortSignal } = {},
  ): Promise<EvidenceCheck[]> {
    const look = ({ kind, target }: EvidenceTarget): Promise<Finding> =>
      kind === 'link'
        ? checkEvidenceLink(this.#outside.fetch, target, signal)
        : checkEvidenceFile(this.#outside, target, workspace).catch(() => ({ says: 'file not checked' }));
    return Promise.all(
      evidenceTargets(items).map(async (found) => {
        const { ok, says } = await look(found);
        return dropUndefined({ ...found, ok, line: `${says}: ${cutText(found.target, 160)}` });
      }),
    );
  }
}

async function checkEvidenceLink(get: typeof fetch, url: string, caller?: AbortSignal): Promise<Finding> {
  const deadline = AbortSignal.timeout(timeoutMs);
  try {
    const signal = caller ? AbortSignal.any([caller, deadline]) : deadline;
    const response = await get(url, { headers, redirect: 'follow', signal });
    response.body?.cancel().catch(() => {});
    return judge(response.status, new URL(response.url || url).hostname);
  } catch {
    return { says: `link not checked (${deadline.aborted || caller?.aborted ? 'timed out' : 'network error'})` };
  }
}

function judge(status: number, host: string): Finding {
  if (status >= 500) return { says: `link not checked (server error HTTP ${status})` };
  if (status !== 404 && status !== 410) return { ok: true, says: `link answers (HTTP ${status})` };
  return codeHosts.test(host)
    ? { says: `link not checked (HTTP ${status} – this host answers so for private pages too)` }
    : { ok: false, says: `link does not exist (HTTP ${status})` };
}

interface FileSystem {
  /** Nothing on any error. */
  stat(path: string): Promise<Pick<Stats, 'size' | 'isDirectory'> | undefined>;
  platform: NodeJS.Platform;
}

async function checkEvidenceFile(disk: FileSystem, target: string, workspace?: string): Promise<Finding> {
  const windows = disk.platform === 'win32';
  const given = localPath(target, windows);
  if (given === undefined) return { says: 'file not checked (not a usable file URL)' };
  // A path of a Windows PC is read as one on every PC.
  const paths = windows || windowsRoot.test(given) ? win32 : posix;
  const absolute = paths.isAbsolute(given);
  const path = absolute ? given : workspace && paths.resolve(workspace, given);
  if (!path) return { says: 'file not checked (relative path)' };

  const found = (await disk.stat(path)) ?? (await disk.stat(path.replace(lineSuffix, '')));
  if (found?.isDirectory()) return { ok: true, says: 'folder exists' };
  if (found?.size === 0) return { ok: false, says: 'file is empty' };
  if (found) return { ok: true, says: `file exists (${sizeText(found.size)})` };
  if (!absolute) return { says: 'file not found in the workspace (may be elsewhere)' };
  return (await disk.stat(paths.dirname(path)))?.isDirectory()
    ? { ok: false, says: 'file missing' }
    : { says: "file and its folder not found on this PC (maybe another PC's)" };
}

function localPath(target: string, windows: boolean): string | undefined {
  if (/^file:\/\//i.test(target)) {
    try {
      return fileURLToPath(target, { windows });
    } catch {
      return undefined;
    }
  }
  // The form in which a POSIX shell on Windows names a drive.
  const [, drive, rest = ''] = (windows && /^\/([a-z])(?:\/(.*))?$/is.exec(target)) || [];
  return drive ? `${drive.toUpperCase()}:\\${rest.replaceAll('/', '\\')}` : target;
}

function sizeText(bytes: number): string {
  return bytes >= 1024 && bytes < mebibyte ? `${(bytes / 1024).toFixed(1)} KB` : byteSizeText(bytes);
}

interface EvidenceTarget {
  kind: 'file' | 'link';
  target: string;
}

/** `ok` is absent for what could not be looked at: that counts neither way. */
interface Finding {
  ok?: boolean;
  says: string;
}

/** What the runtime can look at for itself among the cited evidence, each once. */
function evidenceTargets(items: readonly Evidence[]): EvidenceTarget[] {
  const byText = new Map(items.flatMap((item) => targetOf(item) ?? []).map((found) => [found.target, found]));
  return [...byText.values()].slice(0, maxTargets);
}

function targetOf({ kind, ref = '', label }: Evidence): EvidenceTarget | undefined {
  const candidates = [ref.trim(), label.trim()];
  const link = candidates.find((text) => /^https?:\/\/\S+$/i.test(text));
  if (link) return { kind: 'link', target: link };
  const path = kind === 'file' || kind === 'screenshot' ? candidates.find((text) => /[/\\]/.test(text)) : undefined;
  return path ? { kind: 'file', target: path } : undefined;
}
