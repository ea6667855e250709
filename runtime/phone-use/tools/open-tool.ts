import { is } from '../../../common/fields/is.ts';
import { secretHandleIds } from '../../../common/secrets/secret-handles.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import { endCheckout } from '../../consent/checkouts.ts';
import { approveReceiver } from '../../security/secrets/tools/approve-receiver.ts';
import { useSecrets } from '../../security/secrets/tools/use-secrets.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { jsonResult } from '../../tools/tool-result.ts';
import { phoneAppOf } from '../consent/name-place.ts';
import type { Opened } from '../phone-records.ts';
import { stepOptions } from '../step-options.ts';
import { label, notVerified, ofPhone, phoneEffect, serialField, storedValueNote } from './tool-parts.ts';

export const openOnPhoneTool = defineTool({
  name: 'phone.open',
  description:
    'Opens a link or an installed app on the phone – an app by the name under its icon (app) or by its package.',
  fields: {
    url: is.text(4000).maybe().about('A private link as its secret:// handle works.'),
    app: is.text(100).maybe().about('The name under the icon, e.g. WhatsApp (Tamsel app).'),
    package: is.text(200).maybe().about('e.g. com.whatsapp.'),
    serial: serialField,
  },
  ...ofPhone,
  does: 'sends',
  shows: 'inside',
  needs: {
    gate: 'phone',
    // An address carries words out, whichever browser opens it.
    more: ({ url = '' }) => (/^\s*https?:/i.test(url) ? [{ capability: 'web', site: urlHost(url), address: url }] : []),
    byOt: [],
  },
  waitFor: 'phone',
  // Whoever lets an app be opened lets it be used.
  async lookUp({ package: name, url, serial }, { services }) {
    const state = name && !url && (await services.phoneUse.state(serial, { passive: true }).catch(() => undefined));
    return state ? { phoneApp: phoneAppOf(state.serial, name) } : {};
  },
  refusedNow: (_, { url, package: name, app }) => (url || name || app ? undefined : 'Give url, app or package.'),
  describe: ({ url, package: name, app }, context) =>
    phoneEffect(`Open ${label(url || name || app)} on the phone`, context),
  async run({ url: given, package: name, app, serial: wanted }, context) {
    endCheckout(context);
    const serial = await context.services.phoneUse.meant(wanted);
    const secrets = await useSecrets(context, given ? [given] : []);
    const url = given && secrets.fill(given);
    for (const id of secretHandleIds(given ?? '')) {
      await approveReceiver(context, id, urlHost(url ?? ''), 'Phone opening ');
    }
    const target = { ...(url && { url }), ...(name && { package: name }), ...(app && { app }) };
    const done = await context.services.phoneUse.open(serial, target, stepOptions(context));
    const masked = secrets.count > 0 ? { opened: given, masked: storedValueNote } : {};
    return jsonResult({ ...done, ...masked, note: noteOn(done) });
  },
});

function noteOn({ already, biometric, stateUnknown }: Opened): string {
  if (already) return 'Already in front – not reopened.';
  if (biometric) {
    return 'Android is showing an authentication prompt. The person confirms or dismisses it on the phone; do not reopen the app.';
  }
  return stateUnknown ? 'Screen state unknown – look before the next step.' : notVerified;
}
