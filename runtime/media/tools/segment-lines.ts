// The marked parts of a file are lines of a memory note, which people edit too: "- 0:05.0–0:10.0 [0.1,0.2,0.5,0.5] text".

import type { MediaPart } from '../../../common/media/media-ref.ts';
import { describeMediaPart, printMediaRef, regionNumbers, regionOf } from '../../../common/media/media-ref.ts';
import { parseTimeRange, timeRange } from '../../../common/media/media-time.ts';
import type { MediaEntry } from '../../../common/records/media-entry.ts';
import { oneLine } from '../../../common/text/cut-text.ts';

interface Segment extends MediaPart {
  text: string;
  line: string;
}

export function segmentsNoteHead({ fileId, name }: MediaEntry, agentId: string): string {
  const title = JSON.stringify(`Parts of ${name}`);
  const about = `Marked parts of media:${fileId} (${name}). One line each, read and changed by media.segments or right here.`;
  return [
    '---',
    `title: ${title}`,
    'kind: reference',
    'tags: [media]',
    `source: agent:${agentId}`,
    '---',
    '',
    about,
    '',
    '',
  ].join('\n');
}

export function segmentLine({ startMs, endMs, region }: MediaPart, text: string): string {
  const span = startMs !== undefined && endMs !== undefined ? `${timeRange(startMs, endMs)} ` : '';
  const area = region ? `[${regionNumbers(region).map((fraction) => Number(fraction.toFixed(4)))}] ` : '';
  return `- ${span}${area}${oneLine(text)}`;
}

export function parseSegments(note: string): Segment[] {
  return note.split(/\r?\n/).flatMap((line) => {
    const match = /^- (?:([\d:.]+–[\d:.]+) )?(?:\[([\d.]+(?:,[\d.]+){3})\] )?(.*)$/.exec(line);
    if (!match) return [];
    const [, span = '', area, text = ''] = match;
    return { line, text, ...parseTimeRange(span), region: area ? regionOf(area.split(',').map(Number)) : undefined };
  });
}

export function segmentView(segment: Segment, n: number, file: MediaEntry, path: string) {
  const part = describeMediaPart(segment, file);
  const { start, end, regionPx: px } = part;
  const span = start !== undefined && end !== undefined && `-ss ${start.toFixed(3)} -to ${end.toFixed(3)}`;
  const crop = px && `-vf crop=${px.width}:${px.height}:${px.x}:${px.y}`;
  const ffmpeg = span || part.region ? ['ffmpeg', span, `-i "${path}"`, crop].filter(Boolean).join(' ') : undefined;
  return { n, text: segment.text, ref: printMediaRef(file.fileId, segment), ...part, ffmpeg };
}
