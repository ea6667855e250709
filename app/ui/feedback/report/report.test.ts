import { expect, test } from 'vitest';
import { describeClient } from './client-description.ts';
import { emptyFeedbackDraft } from './feedback-draft.ts';
import { draftWork, joinDraftWork, readStoredDraft } from './stored-draft.ts';

const window = { pcWindow: false, width: 390.4, height: 844, pixelRatio: 2.625, language: 'de' };

test.each([
  ['TamselAndroid/2.1.0 (Android 14; Pixel 8)', 'Android app 2.1.0 · Android 14 · Pixel 8 · 390×844 @2.63x · de · '],
  ['TamselAndroid/2.1.0', 'Android app 2.1.0 · 390×844 @2.63x · de · '],
  ['Mozilla', 'browser · 390×844 @2.63x · de · '],
])('a window of %s', (userAgent, start) => {
  expect(describeClient({ ...window, userAgent })).toBe(start + userAgent);
});

test('what was painted last joins the stored pictures, and a picture that was not stored yet is left out', () => {
  const photo = { id: 'p', src: 'data:p', marks: [] };
  const file = { id: 'f', name: 'a.txt', mime: 'text/plain', base64: 'aGk=', size: 2 };
  const stored = { ...emptyFeedbackDraft, shot: 'data:shot', photos: [photo, { ...photo, id: 'gone' }], files: [file] };
  const painted = { ...photo, marks: [{ tool: 'pen' as const, width: 3, points: [[1, 2] as [number, number]] }] };
  const newer = { ...stored, text: 'More', photos: [painted, { ...photo, id: 'new' }] };
  expect(readStoredDraft(joinDraftWork(draftWork(newer), stored))).toEqual({ ...newer, photos: [painted] });
  expect(readStoredDraft(joinDraftWork(draftWork(emptyFeedbackDraft), stored))).toBeUndefined();
});

test('a stored form keeps only what this page can use', () => {
  const pen = { tool: 'pen', width: 3, points: [[1, 2]] };
  const file = { id: 'f', name: 'a.txt', mime: 'text/plain', base64: 'aGk=', size: 99 };
  const stored = {
    text: '',
    marks: 'none',
    photos: [{ id: 'p', src: 'data:', marks: [pen, { ...pen, tool: 'eraser' }] }, 'junk'],
    files: [file, { ...file, base64: '' }],
  };
  expect(readStoredDraft(stored)).toEqual({
    ...emptyFeedbackDraft,
    photos: [{ id: 'p', src: 'data:', marks: [pen] }],
    files: [{ ...file, size: 2 }],
  });
  expect(readStoredDraft({ text: ' ', shot: 'data:' })).toBeUndefined();
});
