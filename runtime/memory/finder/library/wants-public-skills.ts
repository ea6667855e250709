import { keywords, wordHits } from '../../../prompts/library/library-words.ts';
import type { KnowledgeCandidate } from '../candidate.ts';

const workStems = keywords(
  `
    writ wrote draft edit rewrit review proofread design redesign build creat develop planning test debug fix deploy
    releas publish ship launch signing notariz packag install configur setup migrat refactor optimi analy research
    translat summar record film shoot cut render animat produc compos market promot advertis sell pric pitch negotiat
    hire onboard interview schedul organi automat scrap crawl monitor audit secur harden backup restor clean convert
    export import train teach explain present outlin brainstorm prototyp validat verif measur track report document
    grow engag caption benchmark estimat forecast budget implement integrat scale localiz illustrat photograph coding
    program style format generat improv reduc structur prepar checklist template guide workflow process pipeline
    strategy campaign copywrit landing website webpage video reel thumbnail script screenplay story novel book
    chapter article blog newsletter logo brand ui ux api database sql installer deployment docker kubernetes contract
    proposal resume cv slide deck spreadsheet podcast music song audio image photo animation game prompt docs readme
    changelog dashboard chart seo crm onboarding invoice bookkeeping accounting tax legal funnel ad ads schreib
    entwurf entwerf bearbeit gestalt erstell bau prüf übersetz schneid veröffentlich analysier recherchier
    programmier einricht ausfüll verbesser formular vorlage anleitung kampagne webseite`,
  Infinity,
);

/** A search for a kind of work wants strangers' skills; one for a name, or one that an own skill answers, does not. */
export function wantsPublicSkills(query: string, kept: readonly KnowledgeCandidate[]): boolean {
  const plain = new Set<string>();
  let holdsName = false;
  for (const word of query.split(/\s+/)) {
    const parts = keywords(word, 4);
    const isWork = parts.some(isWorkWord);
    if (/[\d@_./\\:]/.test(word) || (/^\p{Lu}/u.test(word) && !isWork)) holdsName = true;
    else if (isWork) return true;
    else for (const part of parts) plain.add(part);
  }
  if (holdsName || plain.size < 3) return false;
  const words = keywords(query);
  const answers = ({ authority, title, description = '' }: KnowledgeCandidate) =>
    authority === 'skill' && wordHits(words, `${title} ${description}`) >= halfOf(words.length);
  return !kept.some(answers);
}

/** Rounded up; of two words both. */
export function halfOf(count: number): number {
  return Math.max(Math.min(2, count), Math.ceil(count / 2));
}

function isWorkWord(keyword: string): boolean {
  return workStems.some((stem) => keyword === stem || (stem.length >= 4 && keyword.startsWith(stem)));
}
