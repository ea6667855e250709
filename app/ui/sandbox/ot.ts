// The library inside every mini-app's frame. It runs before the app's own code and gives it the global `ot`.
import type { JsonObject } from '../../../common/json.ts';
import { asObject, asText } from '../../../common/json.ts';
import { followState, noteSaved } from './follow-state.ts';
import { callTool, notifyHost, onHost, reportPresses, requestHost, tellListeners } from './host-link.ts';
import { sealFrame } from './seal-frame.ts';
import { drawSmallChart } from './small-chart.ts';

let context: JsonObject = { theme: 'light' };
let lastHeight = 0;
const root = document.documentElement;

sealFrame();
reportPresses();
followState();
onHost('ui/notifications/host-context-changed', applyContext);

const ot = {
  ready: start(),
  get theme() {
    return context;
  },
  on: onHost,
  send: (name: string, data: unknown = null) => callTool('ot_event', { name, data }),
  complete: (data: unknown = null) => callTool('ot_complete', { data }),
  async upload(data: BlobPart, name = data instanceof File ? data.name : undefined) {
    return fileResult(await callTool('ot_upload', { data: data instanceof Blob ? data : new Blob([data]), name }));
  },
  record: async (options: JsonObject = {}) => fileResult(await callTool('ot_record', options)),
  rpc: async (method: string, params: unknown = null) => (await callTool('ot_rpc', { method, params })).result,
  async listen(event: string, handler: (data: unknown) => void) {
    const stop = onHost(`event/${event}`, handler);
    await callTool('ot_listen', { event });
    return stop;
  },
  open: (url: string) => requestHost('ui/open-link', { url }),
  prompt: (text: string) => requestHost('ui/message', { role: 'user', content: { type: 'text', text } }),
  state: {
    get: async () => (await callTool('ot_state_get', {})).state,
    async set(state: unknown) {
      noteSaved();
      await callTool('ot_state_set', { state });
    },
  },
  chart(element: Element, spec: JsonObject) {
    element.replaceChildren(drawSmallChart(spec));
    reportSize();
  },
  async mermaid(element: Element, source: string) {
    const { svg } = await callTool('ot_mermaid', { source });
    const drawing = new DOMParser().parseFromString(asText(svg), 'image/svg+xml').documentElement;
    if (drawing.localName !== 'svg') return;
    for (const active of drawing.querySelectorAll('script, foreignObject')) active.remove();
    element.replaceChildren(drawing);
    reportSize();
  },
  expand: () => requestHost('ui/request-display-mode', { mode: 'fullscreen' }),
};
Object.assign(globalThis, { ot });

async function start(): Promise<JsonObject> {
  const hello = { protocolVersion: '2026-01-26', appInfo: { name: 'ostrel-app', version: '1' }, appCapabilities: {} };
  try {
    applyContext(asObject(await requestHost('ui/initialize', hello)).hostContext);
  } catch (error) {
    console.error('ot: host did not initialize', error);
  }
  notifyHost('ui/notifications/initialized', {});
  new ResizeObserver(reportSize).observe(root);
  reportSize();
  return context;
}

function applyContext(news: unknown): void {
  context = { ...context, ...asObject(news) };
  for (const [name, value] of Object.entries(asObject(asObject(context.styles).variables)))
    root.style.setProperty(name, asText(value));
  root.dataset.theme = asText(context.theme);
  root.style.colorScheme = asText(context.theme);
  tellListeners('theme', context);
}

function reportSize(): void {
  const height = Math.ceil(root.getBoundingClientRect().height);
  if (height === lastHeight) return;
  lastHeight = height;
  notifyHost('ui/notifications/size-changed', { width: root.clientWidth, height });
}

function fileResult({ fileId, name, mime, size }: JsonObject) {
  return { fileId: asText(fileId), name: asText(name), mime: asText(mime), size: Number(size) || 0 };
}
