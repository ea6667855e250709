import type { HandsOp, HandsResults, InputReached, Presence, SeenWindow } from '../../../common/desktop/hands.ts';
import { readBox, readNodes } from '../../../common/desktop/ui-node.ts';
import { asNumber, asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';

/** Whatever the helper answers: fields of the wrong kind count as absent. */
export const resultReaders: { [Op in HandsOp]: (result: unknown) => HandsResults[Op] } = {
  screens: (result) =>
    asObjects(result).map((screen, index) => ({
      ...screen,
      index: asNumber(screen.index) ?? index,
      ...numbers(screen, 'x', 'y', 'width', 'height'),
    })),
  windows: (result) =>
    asObjects(result).flatMap((window) => {
      const hwnd = asNumber(window.hwnd);
      if (hwnd === undefined) return [];
      const rect = readBox(window.rect);
      return {
        hwnd,
        title: asText(window.title),
        process: asText(window.process),
        pid: asNumber(window.pid) ?? 0,
        ...(rect && { rect }),
        ...flags(window, 'minimized', 'foreground', 'app'),
      };
    }),
  screenshot: (result) => {
    const picture = asObject(result);
    const srcWidth = asNumber(picture.srcWidth);
    return {
      data: asText(picture.data),
      mime: picture.mime === 'image/png' ? 'image/png' : 'image/jpeg',
      ...numbers(picture, 'x', 'y', 'width', 'height'),
      ...(srcWidth && { srcWidth }),
      ...flags(picture, 'covered', 'overlaid', 'isCovered'),
      ...(Array.isArray(picture.seen) && { seen: asObjects(picture.seen).flatMap(seenWindow) }),
    };
  },
  ocr: (result) => ({
    lines: asObjects(asObject(result).lines).flatMap(({ text, rect }) => {
      const box = readBox(rect);
      return typeof text === 'string' && box ? [{ text, rect: box }] : [];
    }),
  }),
  tree: (result) => ({ ...found(result), title: asText(asObject(result).title) }),
  find: found,
  focused: found,
  cursor: (result) => {
    const { x, y, window } = asObject(result);
    const place = { x: asNumber(x), y: asNumber(y) };
    return { ...presence(result), ...place, window: typeof window === 'string' ? window : undefined };
  },
  presence,
  release: () => undefined,
  focus_window: (result) => ({ focused: asObject(result).focused === true }),
  act: (result) => {
    const { at, element, exists, foreground } = asObject(result);
    const [x, y] = Array.isArray(at) ? at.map(asNumber) : [];
    const { title } = asObject(foreground);
    return {
      at: x === undefined || y === undefined ? undefined : [x, y],
      element: readNodes([element])[0],
      exists: typeof exists === 'boolean' ? exists : undefined,
      foreground: typeof title === 'string' ? { title } : undefined,
    };
  },
  click: reached,
  move: reached,
  scroll: reached,
  path: reached,
  type: () => undefined,
  key: () => undefined,
};

function seenWindow({ hwnd, process, rect, outline, nodes, hides, ...marks }: JsonObject): SeenWindow[] {
  const [number, box] = [asNumber(hwnd), readBox(rect)];
  if (number === undefined || !box) return [];
  const areas = Array.isArray(hides) ? hides.map(readBox).filter((area) => area !== undefined) : [];
  return [
    {
      hwnd: number,
      process: asText(process),
      rect: box,
      outline: readBox(outline),
      hides: areas,
      ...flags(marks, 'app', 'isLoose'),
      ...(Array.isArray(nodes) && { nodes: readNodes(nodes) }),
    },
  ];
}

function found(result: unknown): HandsResults['find'] {
  const { hwnd, nodes, truncated } = asObject(result);
  return { hwnd: asNumber(hwnd), nodes: readNodes(nodes), truncated: truncated === true };
}

function presence(result: unknown): Presence {
  const { idleMs, pressedMs, injectedAgoMs, idleUnknown } = asObject(result);
  return {
    idleMs: asNumber(idleMs),
    pressedMs: asNumber(pressedMs),
    injectedAgoMs: asNumber(injectedAgoMs),
    idleUnknown: idleUnknown === true,
  };
}

function reached(result: unknown): InputReached {
  const { window, title } = asObject(result);
  return { window: asNumber(window) || undefined, title: typeof title === 'string' ? title : undefined };
}

function numbers<Name extends string>(from: JsonObject, ...names: Name[]): Record<Name, number> {
  return Object.fromEntries(names.map((name) => [name, asNumber(from[name]) ?? 0])) as Record<Name, number>;
}

function flags<Name extends string>(from: JsonObject, ...names: Name[]): { [Key in Name]?: true } {
  return Object.fromEntries(names.filter((name) => from[name] === true).map((name) => [name, true])) as {
    [Key in Name]?: true;
  };
}
