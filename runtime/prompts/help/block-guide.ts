import type { BlockType } from '../../../common/blocks/block.ts';
import type { CatalogEntry, PropSpec } from '../../../common/blocks/catalog/catalog-entry.ts';
import { uiLimits } from '../../../common/blocks/limits.ts';
import { asLines, joined } from '../../../common/text/wording.ts';

const notes: Partial<Record<BlockType, string>> = {
  timer: 'A timer or reminder the person would otherwise set themselves: "duration" ("PT10M") or "at" rings it.',
  table: `Max ${uiLimits.tableRows} rows; columns: [string | {key,label,align?}], rows: [[…]] or [{…}].`,
  chart: `Max ${uiLimits.chartPoints} points; "y" may be one key or a list of keys (several series).`,
  choice: `Max ${uiLimits.choiceOptions} options: [string | {label,value?,hint?}].`,
  record: `Voice-over: with "video" the person hears nothing and speaks to the picture; the take is a WAV whose second 0 is second 0 of the video (audio/wav, attached). Up to 200 lines, text ≤ 400 characters, start < end, a line may overlap the one before by 0.3 s at most.
Example: {"type":"record","video":"exports/drone-v3.mp4","cues":[{"text":"Welcome to the valley.","start":0,"end":3.5},{"text":"Here the camera turns left.","start":4,"end":9}],"instructions":"Speak calmly"}`,
};

const examples: Partial<Record<BlockType, string>> = {
  chart:
    '{"type":"chart","kind":"line","x":"month","y":["visits","signups"],"data":[{"month":"Jan","visits":120,"signups":8},{"month":"Feb","visits":180,"signups":14}]}',
  record:
    '{"type":"record","id":"intro-video","mode":"video","script":"Hi, I am …","bullets":["Who I am","What the course gives you"],"instructions":"Plug in the camera","due":"PT4H"}',
  choice: '{"type":"choice","id":"thumb","question":"Which thumbnail?","options":["Bright","Dark","Minimal"]}',
  confirm: '{"type":"confirm","instructions":"Plug the camera into the PC","important":true}',
  timer: '{"type":"timer","label":"Call the tax office","at":"2026-10-20T09:00"}',
  progress: '{"type":"progress","id":"render","label":"Rendering video","value":0.4,"status":"running"}',
  form: '{"type":"form","fields":[{"name":"domain","label":"Domain"},{"name":"apiKey","label":"API key","kind":"secret"}]}',
  steps:
    '{"type":"steps","items":[{"title":"Cut intro","status":"done"},{"title":"Add music","status":"active"},{"title":"Export"}]}',
};

export function blockGuide(block: CatalogEntry): string {
  const { type, kind, doc, signature, props } = block;
  return asLines([
    `## ${type} (${kind === 'ask' ? 'asks the human' : 'display'})`,
    doc,
    `Signature: ${signature}`,
    'Props:',
    ...Object.entries(props).map(([name, prop]) => propLine(name, prop)),
    '- id?: string – reuse to replace an earlier block in this chat',
    '- title?: string',
    kind === 'ask' && askLines(block),
    notes[type],
    examples[type] && `Example:\n\`\`\`ui\n${examples[type]}\n\`\`\``,
  ]);
}

function propLine(name: string, { required, values, type, doc }: PropSpec): string {
  return joined(' – ', [`- ${name}${required ? '' : '?'}: ${values?.join('|') ?? type}`, doc]);
}

function askLines({ type, legacy, answer }: CatalogEntry): string {
  return asLines([
    "- important?: boolean – true puts it above the person's input field and on their list (what needs their hands, presence, identity, secret or taste)",
    '- todo?: boolean – true puts it on their list without the strip',
    '- due?: ISO datetime or duration ("PT2H")',
    '- why?: one line why the human is needed',
    legacy && 'Older messages carry this card; I ask a yes/no with a choice block ("options":["Yes","No"]).',
    answer && `What reaches me when they click or send: ${answer}, as a reply to my message.`,
    (type === 'record' || type === 'upload') &&
      'The files arrive attached to their line, each with where it is stored.',
    `When they cannot do it, their line reads "I can't do this: <reason>" and I find a way without them.`,
  ]);
}
