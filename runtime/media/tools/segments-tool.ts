import { existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import {
  describeMediaPart,
  type MediaPart,
  printMediaRef,
  type Region,
  regionNumbers,
  regionOf,
} from '../../../common/media/media-ref.ts';
import { parseMediaTime, parseTimeRange, timeRange, timeSpan } from '../../../common/media/media-time.ts';
import type { MediaEntry } from '../../../common/records/media-entry.ts';
import { oneLine } from '../../../common/text/cut-text.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { Services } from '../../services.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { filledText } from '../../tools/tool-fields.ts';
import { mediaForTool } from '../library/tool-media.ts';
import { fileIdField, mediaEffect, namesNote } from './tool-basics.ts';

const extent = is.number(0);

export const segmentsTool = defineTool({
  name: 'media.segments',
  description:
    "Lists, marks or removes the marked parts of a stored file. Each part comes with ffmpeg arguments to cut or crop; the parts stay in a memory note with the file's chat.",
  fields: {
    fileId: fileIdField,
    text: filledText(600).maybe().about('What the part shows; marks a new part.'),
    start: is.text(20).maybe().about('"0:12" or seconds.'),
    end: is.text(20).maybe(),
    region: is
      .record({ x: extent, y: extent, width: extent, height: extent })
      .maybe()
      .about('From the top left, in pixels or fractions 0–1.'),
    remove: is.integer(1).maybe().about('Number of a part to drop.'),
  },
  category: 'write_local',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  reaches: 'nobody',
  describe: ({ fileId, text, remove }) =>
    mediaEffect(`${text ? 'Mark a part' : remove ? 'Remove a part' : 'Read the parts'} of media`, fileId),
  run({ fileId, text, remove, ...place }, context) {
    const { services, agent } = context;
    const found = mediaForTool(context, fileId, 'mark');
    if ('refused' in found) return found.refused;
    const { info } = found;
    const marksFile = segmentsNotePath(services, info);
    let note = existsSync(marksFile) ? readFileSync(marksFile, 'utf8') : '';

    if (remove) {
      const { line } = parseSegments(note)[remove - 1] ?? throwBadRequest(`There is no part ${remove}.`);
      note = note
        .split(/\r?\n/)
        .filter((other) => other !== line)
        .join('\n');
    }
    if (text) {
      const before = note.trim() ? `${note.trim()}\n` : segmentsNoteHead(info, agent.id);
      note = `${before}${segmentLine(markedPart(place, info), text)}\n`;
    }
    if (remove || text) {
      mkdirSync(dirname(marksFile), { recursive: true });
      writeFileAtomic(marksFile, note);
    }
    const path = services.files.path(info.fileId);
    const parts = parseSegments(note).map((segment, index) => segmentView(segment, index + 1, info, path));
    return { note: namesNote, marksFile, parts };
  },
});

function segmentsNotePath({ paths }: Services, { fileId, conversationId }: MediaEntry): string {
  const folder = conversationId ? join('chats', conversationId) : 'company';
  return join(paths.data, 'memory', folder, 'media', `${fileId.slice(0, 16)}.md`);
}

function markedPart(
  { start, end, region }: { start?: string; end?: string; region?: Region },
  file: MediaEntry,
): MediaPart {
  const [startMs, endMs] = [timeCode('start', start), timeCode('end', end)];
  if ((startMs === undefined) !== (endMs === undefined)) throwBadRequest('A span needs both start and end.');
  // The note keeps tenths of a second, and a span that is none in tenths could not be read back.
  const [from, to] = [startMs, endMs].map((ms) => ms && Math.round(ms / 100) * 100);
  if (startMs !== undefined && !timeSpan(startMs, endMs)) throwBadRequest('end must lie after start.');
  if (startMs === undefined && !region) throwBadRequest('Mark a span (start and end), a region, or both.');
  return {
    startMs: from,
    endMs: from === undefined ? undefined : Math.max(to ?? 0, from + 100),
    region: region && inFractions(region, file),
  };
}

function timeCode(name: string, text: string | undefined): number | undefined {
  if (!text) return undefined;
  return parseMediaTime(text) ?? throwBadRequest(`${name}: give a time code like "0:12" or seconds.`);
}

function inFractions(region: Region, { width, height }: MediaEntry): Region {
  let numbers = regionNumbers(region);
  if (numbers.some((number) => number > 1)) {
    if (!width || !height) throwBadRequest('The size of this file is not known: give the region as fractions 0–1.');
    numbers = numbers.map((pixels, index) => pixels / (index % 2 === 0 ? width : height));
  }
  return regionOf(numbers) ?? throwBadRequest('The region must have a size and lie inside the picture.');
}

// The marked parts of a file are lines of a memory note, which people edit too: "- 0:05.0–0:10.0 [0.1,0.2,0.5,0.5] text".

interface Segment extends MediaPart {
  text: string;
  line: string;
}

function segmentsNoteHead({ fileId, name }: MediaEntry, agentId: string): string {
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

function segmentLine({ startMs, endMs, region }: MediaPart, text: string): string {
  const span = startMs !== undefined && endMs !== undefined ? `${timeRange(startMs, endMs)} ` : '';
  const area = region ? `[${regionNumbers(region).map((fraction) => Number(fraction.toFixed(4)))}] ` : '';
  return `- ${span}${area}${oneLine(text)}`;
}

function parseSegments(note: string): Segment[] {
  return note.split(/\r?\n/).flatMap((line) => {
    const match = /^- (?:([\d:.]+–[\d:.]+) )?(?:\[([\d.]+(?:,[\d.]+){3})\] )?(.*)$/.exec(line);
    if (!match) return [];
    const [, span = '', area, text = ''] = match;
    return { line, text, ...parseTimeRange(span), region: area ? regionOf(area.split(',').map(Number)) : undefined };
  });
}

function segmentView(segment: Segment, n: number, file: MediaEntry, path: string) {
  const part = describeMediaPart(segment, file);
  const { start, end, regionPx: px } = part;
  const span = start !== undefined && end !== undefined && `-ss ${start.toFixed(3)} -to ${end.toFixed(3)}`;
  const crop = px && `-vf crop=${px.width}:${px.height}:${px.x}:${px.y}`;
  const ffmpeg = span || part.region ? ['ffmpeg', span, `-i "${path}"`, crop].filter(Boolean).join(' ') : undefined;
  return { n, text: segment.text, ref: printMediaRef(file.fileId, segment), ...part, ffmpeg };
}
