import { stat } from 'node:fs/promises';
import { dropUndefined } from '../../../../common/columns.ts';
import type { Evidence } from '../../../../common/records/task.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { checkEvidenceFile, type FileSystem } from './check-file.ts';
import { checkEvidenceLink } from './check-link.ts';
import { type EvidenceTarget, evidenceTargets, type Finding } from './evidence-targets.ts';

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
    this.#outside = { fetch, stat: (path) => stat(path).catch(() => undefined), platform: process.platform, ...given };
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
