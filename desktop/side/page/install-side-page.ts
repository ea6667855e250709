import type { PageReport, SidePage } from './side-page.ts';
import type { SidePageParts } from './side-page-script.ts';

/** Runs once in each document, in our world: the page's own scripts see nothing of it. */
export function installSidePage(bindingName: string, parts: SidePageParts): void {
  const world = globalThis as unknown as Record<string, unknown>;
  if (world.__otSide) return;
  const tell = (report: PageReport) => {
    try {
      (world[bindingName] as (text: string) => void)(JSON.stringify(report));
    } catch {
      // Nobody listens any more.
    }
  };

  const tellHidden = '__otSideHidden';
  world[tellHidden] = (values: string[], typing: boolean) => tell({ k: 'hidden', values, typing });
  const secrets = parts.secretKeeper(parts.secretFieldParts, parts.writtenFields);
  parts.watchSecretFields(tellHidden, parts.readSecretFields, parts.secretFieldParts);

  const things = parts.readThings(parts.thingWords(parts.elementName), parts.guardPress);

  const selectors = parts.elementSelectors(parts.clipWords);
  const cursors = parts.agentCursors();
  const picker = parts.elementPicker({ selectors, layer: cursors.layer, tell }, parts);
  parts.reportInput({ selectors, picker, tell }, parts);
  parts.reportEntered(tell);

  const focused = () => {
    let element = parts.focusedElement();
    for (let level = 0; element instanceof HTMLIFrameElement && level < 8; level++) {
      element = element.contentDocument?.activeElement ?? null;
    }
    return element;
  };
  const page: SidePage = {
    cursor: cursors.draw,
    watch: parts.reportChanges(() => tell({ k: 'mut' })),
    text: (most) => parts.shownText(document).trim().slice(0, most),
    editing() {
      const { editable, disabled, readonly } = parts.fieldFacts(focused(), parts.inputTypes);
      return editable && !disabled && !readonly;
    },
    pick: picker.set,
    unsent() {
      // Before somebody has used them, documents may not ask.
      if (!navigator.userActivation.hasBeenActive) return false;
      const leaving = document.createEvent('BeforeUnloadEvent');
      leaving.initEvent('beforeunload', false, true);
      window.dispatchEvent(leaving);
      return leaving.defaultPrevented || leaving.returnValue !== '';
    },
    secrets: () => secrets.values().secret,
    fields: secrets.count,
    texts: secrets.texts,
    async places(known, masked) {
      const find = () => parts.secretPlaces(secrets, parts.secretFieldParts, parts.boxesOf, known, masked);
      const first = find();
      // A picture may be of any moment, so what moves from one to the next can't be covered.
      await new Promise((next) => {
        requestAnimationFrame(next);
        setTimeout(next, 100);
      });
      const places = find();
      return { ...places, isMoving: JSON.stringify(first) !== JSON.stringify(places) };
    },
    ...things,
    judge: secrets.judge,
    tookPassword: secrets.tookPassword,
    cover: secrets.cover,
    addUnseen: secrets.addUnseen,
  };
  world.__otSide = page;
}
