import { is } from '../../../common/fields/is.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { approvePhoneStep } from '../consent/approve-phone-step.ts';
import { stepOptions } from '../step-options.ts';
import { askAboutStored, valuesToType } from './stored-values.ts';
import { notVerified, ofPhone, phoneEffect, serialField, storedValueNote } from './tool-parts.ts';

export const typeOnPhoneTool = defineTool({
  name: 'phone.type',
  description: 'Types text into the focused field on the phone. Over ADB only ASCII, through the Tamsel app any text.',
  fields: {
    text: is.text(2000, { multiline: true }).schema({ minLength: 1 }).about('Newlines press Enter.'),
    serial: serialField,
  },
  ...ofPhone,
  does: 'sends',
  shows: 'inside',
  waitsOn: 'phone',
  lookUp: askAboutStored,
  describe: ({ text }, context) => phoneEffect(`Type ${text.length} characters on the phone`, context),
  async run({ text, serial }, context) {
    context.status('typing on the phone');
    await approvePhoneStep(context, { action: 'type', value: text, serial });
    const secrets = await valuesToType(context, text, serial);
    const reads = await context.services.phoneUse.type(serial, secrets.fill(text), stepOptions(context));
    const typed = `Typed ${text.length} characters.`;
    const stored = secrets.count > 0 ? ` ${storedValueNote}` : '';
    return reads === undefined
      ? `${typed}${stored} ${notVerified}`
      : `${secrets.mask(`${typed} The field now reads: "${reads}".`)}${stored}`;
  },
});
