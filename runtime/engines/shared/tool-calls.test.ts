import { expect, test } from 'vitest';
import { toolResultImages, toolResultText } from './tool-calls.ts';

test('a model is told which picture of a result it does not see', () => {
  const image = (mime: string) => ({ type: 'image' as const, mime, dataBase64: 'AA==' });
  const result = { content: [{ type: 'text' as const, text: 'Two:' }, image('image/jpg'), image('image/tiff')] };
  expect(toolResultImages(result)).toEqual([{ mime: 'image/jpeg', dataBase64: 'AA==' }]);
  expect(toolResultText(result)).toBe(
    'Two:\n[image image/jpg]\n[image image/tiff: not shown, models take no such kind]',
  );
});
