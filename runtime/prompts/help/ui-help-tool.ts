import type { BlockType } from '../../../common/blocks/block.ts';
import { blockCatalog, blockSpec, offeredBlocks } from '../../../common/blocks/catalog/block-catalog.ts';
import type { CatalogEntry, PropSpec } from '../../../common/blocks/catalog/catalog-entry.ts';
import { uiLimits } from '../../../common/blocks/limits.ts';
import { is } from '../../../common/fields/is.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { asLines, joined } from '../../../common/text/wording.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';

const maxTopicChars = 40;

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

export const uiHelpTool = defineTool({
  name: 'ui.help',
  description: 'Explains rich answer blocks – charts, tables, mini-apps, mermaid – with examples.',
  direct: ['always'],
  fields: { topic: is.text(maxTopicChars).about('"blocks" (overview), "app", "mermaid" or a ```ui block type.') },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: ({ topic }) => reversibleEffect(`Read the rich-answer guide for ${topic.trim()}`),
  run: ({ topic }) => richAnswerGuide(topic),
});

export function richAnswerGuide(topic: string): string {
  const wanted = topic.trim().toLowerCase();
  if (wanted === 'blocks') return `${overview()}\n\n${topicsList()}`;
  if (wanted === 'app') return appGuide();
  if (wanted === 'mermaid') return mermaidGuide();
  const block = blockSpec(wanted);
  if (block) return blockGuide(block);
  const topics = ['blocks', 'app', 'mermaid', ...blockCatalog.map(({ type }) => type)];
  return `Unknown topic "${cutText(topic.trim(), maxTopicChars)}". Topics: ${topics.join(', ')}.`;
}

function overview(): string {
  const signatures = (kind: CatalogEntry['kind']) =>
    offeredBlocks(kind, 'full').map(({ signature }) => `- ${signature}`);
  return asLines([
    '## Rich answers',
    'Markdown is my default. I use a block only where it is faster to grasp than text, or faster to answer than typing; the point itself stands in a sentence before it, and I do not repeat in words what the block shows.',
    '- A flow, a sequence or a structure: a ```mermaid diagram.',
    '- Numbers, rows, progress or options side by side: a ```ui display block.',
    '- A question with few answers, or something only the person can give: a ```ui quick reply. Their answer reaches me as a reply to my message. A password or key I ask for only with a form field of kind "secret", which goes straight into the vault.',
    '- Something to try out or work with that no block covers: an ```app mini-tool, rarely.',
    `A ui block is one JSON object in a fence of its own, at most ${uiLimits.blocksPerMessage} in a message:`,
    '```ui',
    '{"type":"choice","question":"Which day?","options":["Tuesday","Friday"]}',
    '```',
    'Every block also takes "title", and "id": a later block with the same id replaces it in that chat. When a quick reply cannot be read, I am told why.',
    'Fields of the display blocks:',
    ...signatures('display'),
    'Fields of the quick replies:',
    ...signatures('ask'),
  ]);
}

function topicsList(): string {
  const lines = (kind: CatalogEntry['kind']) =>
    offeredBlocks(kind, 'full').map(({ type, doc }) => `- ${type} – ${doc}`);
  return asLines([
    '## Rich-answer topics',
    '- app – sandboxed ```app mini-tool: look, layout, the ot API, mini-app to-dos',
    '- mermaid – diagram kinds and limits',
    'Display blocks (```ui):',
    ...lines('display'),
    'Quick replies to the human (```ui; "important":true also puts one on their list):',
    ...lines('ask'),
  ]);
}

function appGuide(): string {
  return asLines([
    '## app',
    `A mini-tool is a small web page inside my message, for what no ui block can do: a calculator, a picker, a thing to try out. I write its HTML, styles and script in one \`\`\`app fence, at most ${uiLimits.appHtmlBytes / 1024} KB. It runs in a sandbox without network, cookies or local storage, so it loads no libraries, fonts or pictures from outside: everything it needs stands in the fence.`,
    'On the opening line, after the word app: title="…" names it, expand marks one that wants the large view, todo puts it on the person\'s list, and permissions="microphone camera clipboard-write" asks for those it needs.',
    '### Look and layout',
    'It should look like a part of the chat, in the light and the dark theme, so I take colours and sizes from these variables and write none of my own: --ot-bg, --ot-surface, --ot-fg, --ot-muted, --ot-border, --ot-accent, --ot-accent-fg, --ot-success, --ot-warning, --ot-danger, --ot-radius, --ot-space, --ot-font, --ot-mono, and --ot-c1 to --ot-c6 for series.',
    'The frame is as wide as the message, on a phone about 320 px, and grows with its content: no fixed widths, no 100vh, no scrolling of its own. One job, labelled controls, targets big enough for a finger.',
    '### The ot API',
    'The page has one global object, ot. Its calls give promises; it takes at most 5 a second and 30 actions a minute, but ot.state.set as often as the person types.',
    '- ot.ready – resolves when the frame is connected; ot.theme is the context, and ot.on("theme", fn) hears its changes',
    '- ot.state.get(), ot.state.set(value) – JSON that is kept with the message; ot.on("state", fn) hears what another window has made of it, and without it the page starts anew then',
    '- ot.send(name, data) – wakes me with an event; each one costs a turn, so only when the person has decided something',
    '- ot.prompt(text) – sends me a text, as the event "prompt"',
    '- ot.chart(element, {kind: "line"|"bar"|"area"|"donut", data, x, y}), ot.mermaid(element, source) – draw into an element',
    '- ot.open(url) – opens a link; ot.expand() – asks for the large view',
    '### Mini-app to-dos',
    "With todo on the opening line, the mini-tool stays on the person's list until it is completed. Only then these work:",
    '- ot.complete(data) – finishes the to-do; data reaches me as their answer',
    '- ot.upload(blob, name), ot.record({mode: "audio"|"video", maxSeconds, script}) – store a file for me and give {fileId, name, mime, size}',
    'Example:',
    '```app title="Pick a price" todo',
    '<label>Price <input id="price" type="range" min="5" max="50" value="20" oninput="shown.value = value"></label> <output id="shown">20</output>',
    '<button onclick="ot.complete({price: Number(price.value)})">Use this price</button>',
    '```',
  ]);
}

function mermaidGuide(): string {
  return asLines([
    '## mermaid',
    'Write ```mermaid with flowchart, sequenceDiagram, stateDiagram-v2, classDiagram, erDiagram, gantt, timeline, mindmap or pie.',
    'Keep labels ≤ 5 words, ≤ 25 nodes. No click handlers, HTML labels or custom styles; they are removed.',
    `Max ${uiLimits.mermaidChars} characters. If it does not render, the human sees the source.`,
  ]);
}

function blockGuide(block: CatalogEntry): string {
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
