export interface Point {
  x: number;
  y: number;
}

export interface Rect extends Point {
  w: number;
  h: number;
}

const at = (x: number, y: number): Point => ({ x, y });
const rect = (x: number, y: number, w: number, h: number): Rect => ({ x, y, w, h });

export function centreOf({ x, y, w, h }: Rect): Point {
  return at(x + w / 2, y + h / 2);
}

export function holds({ x, y, w, h }: Rect, point: Point): boolean {
  return point.x >= x && point.x <= x + w && point.y >= y && point.y <= y + h;
}

/** Where everything stands in the drawn app, in scene pixels. */
export const desktopLayout = {
  variant: 'desktop' as 'desktop' | 'phone',
  w: 960,
  h: 600,
  header: 48,
  cell: rect(778, 8, 32, 32),
  workspace: rect(742, 8, 32, 32),
  tip: rect(528, 46, 260, 26) as Rect | undefined,
  typing: rect(363, 436, 52, 26),
  card: rect(363, 186, 260, 73),
  email: rect(377, 213, 150, 19),
  phone: rect(377, 232, 104, 19),
  paint: [at(371, 222), at(452, 223), at(532, 222), at(488, 241), at(430, 242), at(371, 241)],
  dock: { x: 100, w: 760, bottom: 12 },
  close: rect(113, 517, 36, 38),
  mic: rect(708, 520, 30, 30),
  send: rect(751, 517, 96, 38),
  status: rect(712, 56, 236, 32),
  start: at(612, 440),
  pointer: 52,
  handle: rect(64, 7, 34, 34),
  drop: at(322, 130),
  question: { right: 69, top: 72, width: undefined as number | undefined },
  agent: at(331, 128),
  answer: rect(363, 154, 520, 24),
  calendarLine: at(363, 274),
  calendar: rect(363, 306, 440, 118),
  composer: rect(331, 512, 560, 68),
};

export type TourLayout = typeof desktopLayout;

export const phoneLayout: TourLayout = {
  variant: 'phone',
  w: 360,
  h: 760,
  header: 56,
  cell: rect(312, 8, 40, 40),
  workspace: rect(268, 8, 40, 40),
  tip: undefined,
  typing: rect(44, 484, 52, 26),
  card: rect(44, 226, 260, 73),
  email: rect(58, 253, 150, 19),
  phone: rect(58, 272, 104, 19),
  paint: [at(52, 262), at(133, 263), at(213, 262), at(169, 281), at(111, 282), at(52, 281)],
  dock: { x: 0, w: 360, bottom: 0 },
  close: rect(12, 662, 36, 38),
  mic: rect(209, 665, 30, 30),
  send: rect(252, 662, 96, 38),
  status: rect(12, 64, 336, 32),
  start: at(236, 560),
  pointer: 44,
  handle: rect(8, 12, 32, 32),
  drop: at(300, 420),
  question: { right: 12, top: 68, width: 232 },
  agent: at(12, 144),
  answer: rect(44, 170, 300, 48),
  calendarLine: at(44, 310),
  calendar: rect(44, 342, 304, 118),
  composer: rect(12, 680, 336, 64),
};
