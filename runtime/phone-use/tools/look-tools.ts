import { defineTool } from '../../tools/define-tool.ts';
import { errorResult, type ToolCallResult } from '../../tools/tool-result.ts';
import { namePlace, requirePlace } from '../consent/name-place.ts';
import { blockingNote } from '../phone-records.ts';
import { stepOptions } from '../step-options.ts';
import { pictureFor } from './stored-values.ts';
import { bubbleField, ofPhone, phoneEffect, serialField } from './tool-parts.ts';

const drawnText = '(nothing readable – the app may draw its own UI; phone.screenshot shows it)';
const coveredText =
  'A stored value may stand readable on the phone’s screen, so I get no picture of it. phone.ui_tree reads the screen with it masked.';

const hiddenText = 'Black: a stored value stands there, which phone.ui_tree shows as its handle.';

export const screenshotPhoneTool = defineTool({
  name: 'phone.screenshot',
  description:
    'Takes a screenshot of the phone screen; the text gives the factor to phone pixels. Elements I find with phone.ui_tree.',
  fields: { serial: serialField, bubble: bubbleField },
  ...ofPhone,
  lookUp: namePlace,
  does: 'reads',
  shows: 'inside',
  describe: (_, context) => phoneEffect('Screenshot of the phone', context, true),
  async run({ serial: wanted, bubble }, context): Promise<ToolCallResult> {
    context.status('looking at the phone');
    const options = stepOptions(context, bubble);
    const picture = await pictureFor(context, wanted, options);
    if (!picture) return errorResult(coveredText);
    const { serial, data, mime, width, height, scale, screen, hidden } = picture;
    const factor = Math.round(scale * 1000) / 1000;
    const text = `Phone ${serial} screen ${screen.width}×${screen.height}; image ${width}×${height} (1 image pixel = ${factor} phone pixels). Tap with phone pixels.${hidden > 0 ? ` ${hiddenText}` : ''}`;
    return {
      content: [
        { type: 'image', mime, dataBase64: data.toString('base64') },
        { type: 'text', text },
      ],
    };
  },
});

export const readPhoneTool = defineTool({
  name: 'phone.ui_tree',
  description: 'Reads the phone screen: every element with its text and the point to tap it.',
  fields: { serial: serialField, bubble: bubbleField },
  ...ofPhone,
  lookUp: namePlace,
  does: 'reads',
  shows: 'inside',
  describe: (_, context) => phoneEffect('Read the phone screen', context, true),
  async run({ serial: wanted, bubble }, context) {
    context.status('reading the phone screen');
    const { phoneUse } = context.services;
    const options = stepOptions(context, bubble);
    const state = await phoneUse.state(wanted, options).catch(() => undefined);
    const note = state && blockingNote(state);
    if (note) return note;
    const tree = await phoneUse.uiTree(state?.serial ?? wanted, options);
    requirePlace(context, tree);
    const { serial, screen, count, truncated, text } = tree;
    const head = [`Phone ${serial}`, screen && `${screen.width}×${screen.height}`, `${count} elements`];
    const format = 'Format: class "text" (description) #id (actions) @x,y';
    return `${head.filter(Boolean).join(' · ')}${truncated ? ' (truncated)' : ''}. ${format}\n${text || drawnText}`;
  },
});
