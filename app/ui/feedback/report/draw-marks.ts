import type { PaintMark } from './feedback-draft.ts';

export function drawMarks(pen: CanvasRenderingContext2D, marks: readonly PaintMark[]): void {
  Object.assign(pen, { fillStyle: '#000000', strokeStyle: '#000000', lineCap: 'round', lineJoin: 'round' });
  for (const { width, points } of marks) {
    const [first, ...further] = points;
    if (!first) continue;
    pen.beginPath();
    if (further.length === 0) {
      pen.arc(...first, width / 2, 0, 2 * Math.PI);
      pen.fill();
      continue;
    }
    pen.lineWidth = width;
    pen.moveTo(...first);
    for (const point of further) pen.lineTo(...point);
    pen.stroke();
  }
}
