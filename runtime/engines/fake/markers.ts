// The [[…]] markers with which a line tells the fake engine what to play.
import { jsonObject } from '../../../common/columns.ts';
import type { JsonObject } from '../../../common/json.ts';

const callMarker = (word: string) => new RegExp(String.raw`\[\[${word}:([\w.-]+)\s*(\{.*?\})?\]\]`, 'gs');

export const markers = {
  tool: callMarker('tool'),
  size: callMarker('size'),
  hang: callMarker('hang'),
  prompt: /\[\[prompt:([^\]\n]+)\]\]/g,
  ui: /\[\[ui:(\{.*?\})\]\]/gs,
  app: /\[\[app:([^|\]\n]*)\|(.*?)\]\]/gs,
  structured: /\[\[structured:(\{.*?\})\]\]/gs,
  end: /\[\[(?:limit|fail)\]\]/g,
};

export interface MarkedCall {
  name: string;
  args: JsonObject;
}

/** `"$task"` in the arguments stands for the work item that the prompt names as the current one. */
export function markedCalls(text: string, marker: RegExp, volatilePrompt = ''): MarkedCall[] {
  const taskId = /^## Current (?:quest|to-do)\n(\S+)/m.exec(volatilePrompt)?.[1];
  return [...text.matchAll(marker)].map(([, name = '', json = '']) => ({
    name,
    args: jsonObject<JsonObject>(taskId ? json.replaceAll('"$task"', () => JSON.stringify(taskId)) : json) ?? {},
  }));
}

export function withoutMarkers(text: string): string {
  return Object.values(markers)
    .reduce((rest, marker) => rest.replace(marker, ''), text)
    .trim();
}

export function promptParts(text: string, prompt: string): string[] {
  return [...text.matchAll(markers.prompt)].flatMap(([, wanted = '']) => {
    const lines = prompt.split('\n').filter((line) => line.includes(wanted));
    return (lines.length > 0 ? lines : [`(no line with "${wanted}")`]).map((line) => `prompt → ${line}`);
  });
}

export function blockParts(text: string): string[] {
  const fence = (info: string, body: string) => `\`\`\`${info}\n${body}\n\`\`\``;
  return [
    ...[...text.matchAll(markers.ui)].map(([, json = '']) => fence('ui', json)),
    ...[...text.matchAll(markers.app)].map(([, title = '', body = '']) => fence(`app ${title.trim()}`, body.trim())),
  ];
}

export function structuredAnswer(text: string): JsonObject {
  const [first] = text.matchAll(markers.structured);
  return jsonObject<JsonObject>(first?.[1]) ?? { ok: true };
}
