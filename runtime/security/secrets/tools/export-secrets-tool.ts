import { errorText } from '../../../../common/errors.ts';
import type { ExportSummary } from '../../../../common/records/secret.ts';
import { countOf, firstChars } from '../../../../common/text/cut-text.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { workspacePath } from '../../../tools/files/workspace-paths.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import { errorResult } from '../../../tools/tool-result.ts';
import { refusedToColleagues } from '../../../visibility/colleague-turn.ts';
import { personName } from '../../../visibility/member-names.ts';
import { exportTarget } from '../export/export-file.ts';
import { exportSecrets } from '../export/export-secrets.ts';
import { secretFields } from './secret-fields.ts';
import { refusedUnknown } from './secret-names.ts';

export const exportSecretsTool = defineTool({
  name: 'secrets.export',
  description:
    "Writes catalog entries with their values into a CSV file on this PC. It is for secrets.import elsewhere, which deletes it after a complete import; the file holds every value in plain text, so I hand its path on rather than read it. The app's own working credentials stay out unless named.",
  fields: {
    path: filledText(1000).maybe().about('Default ~/Downloads/tamsel-secrets-<date>.csv.'),
    ids: secretFields.ids,
    route: secretFields.routeFilter,
  },
  category: 'secret',
  does: 'sends',
  shows: 'inside',
  ownersAlone: true,
  refusedNow: (context, { ids, route }) =>
    refusedToColleagues(context) ??
    (ids && route
      ? 'I name ids or a route: entries named by their id go into the file whatever their route is.'
      : undefined) ??
    refusedUnknown(context, ids),
  needs: {
    more: ({ path }, context) => [
      { capability: 'accounts', eachTime: true },
      {
        capability: 'write',
        path: exportTarget(context.services, path && workspacePath(context, path), 'tamsel-secrets.csv'),
      },
    ],
    byOt: ['secrets.export'],
  },
  describe({ ids, route }) {
    const unnamed = route ? `the route ${firstChars(route, 40)}` : 'the secrets catalog';
    return reversibleEffect(
      `Export ${ids ? countOf(ids.length, 'entry', 'entries') : unnamed} to a file, with every password as plain text`,
    );
  },
  async run({ path, ids, route }, context) {
    const { services } = context;
    const withoutPayment = services.security.current().mode !== 'trust';
    const file = path && workspacePath(context, path);
    try {
      const summary = await exportSecrets(services, { ids, route, file, withoutPayment, byAgent: true });
      return { ok: true, ...summary, note: exportNote(summary, personName(services)) };
    } catch (error) {
      return errorResult(`The file could not be written: ${errorText(error)}`);
    }
  },
});

function exportNote({ payment, skipped, notFound }: ExportSummary, person: string): string {
  return [
    'Hand the file to secrets.import in the other company or on the other PC.',
    payment &&
      `${countOf(payment, 'payment entry', 'payment entries')} (cards, the payment route) stayed out: spending money is closed on this PC (Secure mode), so card data never goes into a file I write – ${person} exports those in Settings › Secrets themselves.`,
    skipped && `${skipped} skipped: a group of free fields has no row in this file, or a value could not be read here.`,
    notFound && `${notFound.length} of the ids I named are no entry (notFound) – secrets.list shows the ids.`,
  ]
    .filter(Boolean)
    .join(' ');
}
