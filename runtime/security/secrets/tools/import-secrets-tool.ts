import { statSync } from 'node:fs';
import { basename } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { throwBadRequest } from '../../../../common/errors.ts';
import type { ImportSummary } from '../../../../common/records/secret.ts';
import { maxImportChars } from '../../../../common/records/secret.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { refuseHeldFile } from '../../../../machine/files/held-files.ts';
import { readFileSync } from '../../../../machine/files/open-file.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { realWorkspacePath } from '../../../tools/files/workspace-paths.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import { colleagueView } from '../../../visibility/colleague-turn.ts';
import { importFileOutcome } from '../import/import-file-outcome.ts';
import { importReviewText, newEntryCount, undescribedCount } from '../import/import-review.ts';
import { importSecrets } from '../import/import-secrets.ts';

const maxNamed = 15;
const unreadable = 'The file could not be read.';
const strictUtf8 = new TextDecoder('utf-8', { fatal: true });

export const importSecretsTool = defineTool({
  name: 'secrets.import',
  description:
    'Imports a password export or key/value file from this PC into the catalog. The app reads it, so no value reaches me (reading it myself would); a browser or manager export is deleted once all is stored, and then I name, describe and check the new entries.',
  fields: {
    path: filledText(1000).about(
      'A browser or password-manager CSV, a secrets.export file, Bitwarden JSON, .env or flat JSON.',
    ),
  },
  category: 'write_local',
  does: 'changes',
  shows: 'theirs',
  needs: { gate: 'accounts', files: ['path'], access: 'read', byOt: ['secrets.import'] },
  refusedNow(context, { path }) {
    // Others are not told which files there are.
    if (!colleagueView(context.services, context.runId)) checkExport(realWorkspacePath(context, path));
    return undefined;
  },
  describe: ({ path }) =>
    reversibleEffect(`Import the secrets of ${firstChars(basename(path), 80)} into the secrets catalog`, path),
  async run(args, context) {
    const { services, agent } = context;
    const path = realWorkspacePath(context, args.path);
    const text = readExport(path);
    const options = { fileName: basename(path), now: services.clock.now(), createdBy: agent.id };
    const summary = await importSecrets(services.secrets, text, options);
    await services.db.onDisk();
    const file = importFileOutcome(path, summary, hindrance(context, path, text));
    return dropUndefined({
      ok: true,
      ...summary,
      file,
      next: nextStep(summary),
      notImportedNote: notImportedNote(summary),
    });
  },
});

function readExport(path: string): string {
  checkExport(path);
  return attempt(() => strictUtf8.decode(readFileSync(path))) ?? throwBadRequest(unreadable);
}

function checkExport(path: string): void {
  refuseHeldFile(path);
  const status = attempt(() => statSync(path));
  if (status && status.size > maxImportChars) throwBadRequest('The file is larger than 5 MB.');
  if (!status?.isFile()) throwBadRequest(unreadable);
}

/** The step was allowed to read the file, which is no leave to delete it. */
function hindrance({ services, agent, runId }: ToolContext, path: string, imported: string): string | undefined {
  if (services.security.check({ agentId: agent.id, runId, capability: 'write', path }) !== 'open')
    return 'I may not delete files there';
  return attempt(() => readExport(path)) === imported ? undefined : 'the file changed during the import';
}

function nextStep(summary: ImportSummary): string {
  if (undescribedCount(summary) > 0) return importReviewText(summary);
  return newEntryCount(summary) > 0
    ? 'Every new entry came with its own name and description.'
    : 'Nothing new was stored.';
}

function notImportedNote({ notImported }: ImportSummary): string | undefined {
  if (!notImported) return undefined;
  const named = notImported.slice(0, maxNamed).map(({ name, outcome, reason }) => `${name} (${outcome}: ${reason})`);
  if (notImported.length > maxNamed) named.push(`… and ${notImported.length - maxNamed} more in notImported`);
  return `Not imported – ${named.join('; ')}. Each can be stored with secrets.save, or its name changed in the file and the file imported again.`;
}
