import { oneLine } from '../../../common/text/cut-text.ts';
import { xmlAttr } from '../../../common/text/xml-tokens.ts';
import type { XmlVisitor } from './office-package.ts';
import { limitNesting, type OfficePackage, targetOfType } from './office-package.ts';
import { type OfficeText, officeLimits } from './office-text.ts';

const titleTypes = ['title', 'ctrTitle'];
const furnitureTypes = ['sldNum', 'dt', 'ftr', 'hdr', 'sldImg'];

interface Shape {
  /** Its placeholder's type; empty for a free shape. */
  type: string;
  paragraphs: string[];
}

export async function convertSlides(office: OfficePackage, out: OfficeText): Promise<void> {
  const slides = (await slideParts(office)).slice(0, officeLimits.slides).filter((part) => office.has(part));
  for (const [index, part] of slides.entries()) {
    const shapes = await shapesOf(office, part);
    const title = oneLine(paragraphsOf(shapes, (type) => titleTypes.includes(type)).join(' '));
    out.push('', `# Slide ${index + 1}${title && `: ${title}`}`);
    const isBody = (type: string) => !titleTypes.includes(type) && !furnitureTypes.includes(type);
    for (const paragraph of paragraphsOf(shapes, isBody)) out.push(paragraph);

    const notesPart = targetOfType(await office.relationships(part), 'notesSlide');
    const notes = notesPart ? paragraphsOf(await shapesOf(office, notesPart), (type) => type === 'body') : [];
    if (notes.length > 0) out.push(`Notes: ${notes.join('\n')}`);
  }
}

async function slideParts(office: OfficePackage): Promise<string[]> {
  const presentation = await office.mainPart('ppt/presentation.xml');
  const targets = new Map((await office.relationships(presentation)).map(({ id, target }) => [id, target]));
  const entries = await office.attributesOf(presentation, 'sldId');
  const listed = entries.flatMap((attrs) => targets.get(xmlAttr(attrs, 'r:id') ?? '') ?? []);
  if (listed.length > 0) return listed;
  const numberOf = (name: string) => Number(/^ppt\/slides\/slide(\d+)\.xml$/.exec(name)?.[1]);
  return office.names.filter((name) => numberOf(name) >= 0).sort((a, b) => numberOf(a) - numberOf(b));
}

function paragraphsOf(shapes: Shape[], wanted: (type: string) => boolean): string[] {
  return shapes.flatMap(({ type, paragraphs }) => (wanted(type) ? paragraphs : []));
}

/** Text outside any shape, such as a table's, comes last. */
async function shapesOf(office: OfficePackage, part: string): Promise<Shape[]> {
  const done: Shape[] = [];
  const open: Shape[] = [];
  const loose: Shape = { type: '', paragraphs: [] };
  let paragraph = '';
  let inText = false;
  const visitor: XmlVisitor = {
    open(name, attrs) {
      const shape = open.at(-1);
      if (name === 'p:sp') limitNesting(open.push({ type: '', paragraphs: [] }));
      else if (name === 'p:ph' && shape) shape.type = xmlAttr(attrs, 'type') ?? 'body';
      else if (name === 'a:br') paragraph += '\n';
      else if (name === 'a:t') inText = true;
    },
    close(name) {
      const shape = name === 'p:sp' ? open.pop() : undefined;
      if (shape?.paragraphs.length) done.push(shape);
      if (name === 'a:t') inText = false;
      if (name !== 'a:p') return;
      if (paragraph.trim()) (open.at(-1) ?? loose).paragraphs.push(paragraph.trim());
      paragraph = '';
    },
    text(text) {
      if (inText) paragraph += text;
    },
  };
  await office.walk(part, visitor, ['mc:Fallback']);
  return [...done, loose];
}
