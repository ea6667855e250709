import { panelRadius } from '../model/shapes-and-places.ts';

const drawings = {
  todo: 'M4 4h16v16H4zM8 12l3 3 5-6',
  shot: 'M4 8h4l2-3h4l2 3h4v11H4zM12 10a3 3 0 1 0 0 6a3 3 0 1 0 0-6',
  mic: 'M12 3a3 3 0 0 1 3 3v5a3 3 0 0 1-6 0V6a3 3 0 0 1 3-3M6 11a6 6 0 0 0 12 0M12 17v4',
  call: 'M6 3h3l2 5-2.5 1.5a12 12 0 0 0 6 6L16 13l5 2v3a3 3 0 0 1-3 3A15 15 0 0 1 3 6a3 3 0 0 1 3-3',
  send: 'M12 20V4M5 11l7-7 7 7',
  fold: 'M15 5l-7 7 7 7',
  close: 'M6 6l12 12M18 6L6 18',
  app: 'M3 5h18v14H3zM3 9h18',
  done: 'M4 12.5l5.5 5.5L20 6.5',
  end: 'M3 14c5-5 13-5 18 0l-2 3-4-1.5v-2.5a12 12 0 0 0-6 0v2.5L5 17z',
};

const icon = (name: keyof typeof drawings) =>
  `<svg viewBox="0 0 24 24" aria-hidden="true"><path d="${drawings[name]}"/></svg>`;

const button = (id: string, drawing: keyof typeof drawings, title: string, label = title) =>
  `<button id="${id}" title="${title}" aria-label="${label}">${icon(drawing)}</button>`;

const style = `
:root { color-scheme: light dark; --ground: light-dark(#fff, #2b2c2f); --text: light-dark(#1c1d1f, #ececee); --muted: light-dark(#63666c, #a9abb0);
  --border: light-dark(rgb(0 0 0 / 17%), rgb(255 255 255 / 22%)); --hover: light-dark(rgb(0 0 0 / 5%), rgb(255 255 255 / 8%)); --green: #18794e; --red: #c22f2f; --blue: #2f6fed }
* { box-sizing: border-box; margin: 0 }
html, body { height: 100%; overflow: hidden; background: var(--ground) }
body { color: var(--text); font: 13px/1.5 system-ui, "Segoe UI", "Noto Sans", sans-serif; user-select: none }
button { display: grid; place-items: center; padding: 0; border: 0; background: none; color: inherit; font: inherit; cursor: default }
button:focus-visible, textarea:focus-visible { outline: 2px solid var(--blue); outline-offset: -2px }
svg { width: 18px; fill: none; stroke: currentColor; stroke-width: 2; stroke-linecap: round; stroke-linejoin: round }
[data-part] { display: none; width: 100%; height: 100%; border: 1px solid var(--border) }
[data-look="dot"] #dot, [data-look="tab"] #tab { display: grid }
[data-look="call"] #pill { display: flex }
[data-look="panel"] #panel { display: grid }
#dot { border-radius: 50%; touch-action: none; svg { width: 22px; grid-area: 1 / 1; &:not(:first-child) { display: none } }
  &[data-company] { svg { width: 18px; margin-bottom: 8px }
    &::after { grid-area: 1 / 1; align-self: end; max-width: 30px; margin-bottom: 4px; overflow: hidden; font-size: 8px; font-weight: 600; line-height: 10px; white-space: nowrap; content: attr(data-company) } }
  &.recording svg, &.done:not(.recording) svg { display: none } &.recording svg:nth-child(2), &.done:not(.recording) svg:nth-child(3) { display: block }
  &.done { border-color: transparent; background: var(--green); color: #fff }
  &.recording { border: 2px solid var(--red); background: var(--red) content-box; padding: 2px; color: #fff } &.sending { opacity: 0.6 } }
#tab { border-radius: 6px; &.live { border-color: transparent; background: var(--green) } }
#pill { align-items: center; padding-right: 5px; border-radius: 22px; button { width: 28px; height: 32px; border-radius: 16px; svg { width: 16px } }
  #call-area { display: flex; flex: 1; gap: 7px; align-items: center; justify-content: start; min-width: 0; height: 100%; padding-left: 14px; font-weight: 550; touch-action: none; span { overflow: hidden; white-space: nowrap; text-overflow: ellipsis }
    &::before { flex: none; width: 8px; height: 8px; border-radius: 50%; background: var(--green); content: ""; animation: live 2s infinite } }
  #end { width: 32px; margin-left: 2px; background: var(--red); color: #fff }
  &.due { #app { display: none } #end { background: none; color: inherit; svg { display: none } &::before { content: "✕" } } #call-area::before { background: var(--blue) } } }
@keyframes live { 50% { opacity: 0.4 } }
#panel { grid-template: 28px minmax(20px, 1fr) auto 30px / minmax(0, 1fr); gap: 2px; padding: 5px; border-radius: ${panelRadius}px;
  > div { display: flex; gap: 2px; align-items: center } button { flex: none; width: 30px; height: 28px; border-radius: 7px; &:hover { background: var(--hover) } &.on { color: var(--red) } }
  #company { overflow: hidden; padding-left: 4px; color: var(--muted); font-size: 12px; white-space: nowrap; text-overflow: ellipsis }
  #grip { touch-action: none } #fold { margin-left: auto } #fold svg { width: 16px } #close svg { width: 14px }
  #note { overflow: hidden; max-height: 30px; padding: 0 7px; color: var(--muted); font-size: 12px; line-height: 15px }
  textarea { resize: none; padding: 0 7px; border: 0; background: none; color: inherit; font: 14px/20px inherit; font-family: inherit; user-select: text; outline: 0; &::placeholder { color: var(--muted) } }
  #shots { display: flex; flex: 1; gap: 4px; min-width: 0; padding-left: 5px; button { flex: 0 1 46px; width: 46px; min-width: 0; height: 26px; border: 1px solid var(--border); border-radius: 4px; overflow: hidden } img { width: 100%; height: 100%; object-fit: cover } }
  #send { width: 28px; border-radius: 50%; background: var(--blue); color: #fff } }
`;

const policy =
  "default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; img-src data:; connect-src 'self'; base-uri 'none'; form-action 'none'";

/** The bubble's page, whole: it loads nothing from anywhere. */
export function bubbleDocument(script: string): string {
  return `<!doctype html>
<html lang="en"><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${policy}"><title>To-do</title>
<style>${style}</style>
<body data-look="dot">
<button id="dot" data-part title="To-do · tap: open · hold: talk and send · drag: move · right-click: hide" aria-label="To-do: tap to open, hold to talk and send, drag to move">${icon('todo')}${icon('mic')}${icon('done')}</button>
<button id="tab" data-part title="To-do" aria-label="Show the to-do button"></button>
<div id="pill" data-part><button id="call-area" aria-label="Open the call in the app"><span id="title"></span></button>${button('app', 'app', 'Open in the app')}${button('end', 'end', 'End the call')}</div>
<div id="panel" data-part>
<div>${button('grip', 'todo', 'Drag to move · tap to close', 'Close')}${button('shot', 'shot', 'One more screenshot')}${button('mic', 'mic', 'Dictate')}<span id="company"></span>${button('fold', 'fold', 'Fold to the edge')}${button('close', 'close', 'Close')}</div>
<textarea id="text" dir="auto" placeholder="What should be done?" aria-label="What should be done?"></textarea>
<small id="note" role="status"></small>
<div><div id="shots"></div>${button('call', 'call', 'Call about it')}${button('send', 'send', 'Send as a task (Enter)', 'Send as a task')}</div>
</div>
<script>${script.replaceAll('</script', '<\\/script')}</script>
`;
}
