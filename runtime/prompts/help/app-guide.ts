import { uiLimits } from '../../../common/blocks/limits.ts';
import { asLines } from '../../../common/text/wording.ts';

export function appGuide(): string {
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
