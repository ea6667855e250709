import type { WorkCategory } from '../../../common/models/work-categories.ts';

/** Terms are lower case. In `words` and `beginnings` they are parted by blanks. */
interface CategoryRule {
  category: WorkCategory;
  /** Two points decide. With weight 1 a term counts once, so it takes two different ones. */
  weight: 1 | 2;
  /** The most matches that count; 3 unless given. */
  max?: number;
  words?: string;
  beginnings?: string;
  /** Matched anywhere. */
  parts?: RegExp;
}

/** English and German. A word that is common in everyday talk has weight 1, or is not here at all. */
export const categoryRules: CategoryRule[] = [
  {
    category: 'coding',
    weight: 2,
    words: 'typescript javascript python golang kotlin sql regex npm stacktrace segfault',
    beginnings: 'refactor debug refaktor quellcode',
    parts: /pull request|stack trace|unit test|merge conflict|\w\.(?:ts|js|py|rs|go|java|cpp|sh)\b/g,
  },
  {
    category: 'coding',
    weight: 1,
    words: 'code bug bugs api function script repo git commit branch build test tests exception backend funktion',
    beginnings: 'compil kompil implement programm deploy repositor database datenbank endpoint',
    parts: /```/g,
  },
  {
    category: 'frontend-ui',
    weight: 2,
    words: 'css html tailwind frontend figma svelte landingpage',
    beginnings: 'wireframe mockup webdesign',
    parts: /landing page|user interface|design system|dark mode|\w\.(?:tsx|jsx|vue)\b/g,
  },
  {
    category: 'frontend-ui',
    weight: 1,
    words: 'ui ux layout button buttons react responsive website webseite font navbar',
    beginnings: 'component komponente oberfläche typogra',
  },
  {
    category: 'video-animation',
    weight: 2,
    beginnings: 'animat animier storyboard keyframe erklärvideo videoschnitt',
    parts: /motion graphics|explainer video|edit (?:the|a|this|my) video/g,
  },
  {
    category: 'video-animation',
    weight: 1,
    words: 'video videos clip clips scene scenes szene trailer voiceover footage fps mp4',
    beginnings: 'render subtitle untertitel',
  },
  {
    category: 'computer-use',
    weight: 2,
    parts: /on my screen|click on|double-click|right-click|control my (?:pc|computer)|klick(?:e)? auf/g,
  },
  {
    category: 'computer-use',
    weight: 1,
    words: 'click mouse maus desktop window fenster browser taskbar screen bildschirm',
    beginnings: 'screenshot scroll klick',
  },
  {
    category: 'research',
    weight: 2,
    beginnings: 'research recherch marktanalyse',
    parts: /market analysis|literature review|fact[- ]check|state of the art/g,
  },
  {
    category: 'research',
    weight: 1,
    words: 'sources source quellen study studies studie studien paper papers evidence citations',
    beginnings: 'compar vergleich investigat untersuch competitor wettbewerb statisti',
    parts: /find out|look up/g,
  },
  {
    category: 'writing',
    weight: 2,
    words: 'essay poem gedicht blogpost',
    beginnings: 'proofread lektor umformul rephras copywrit pressemitteilung',
    parts: /blog post|press release|cover letter|short story/g,
  },
  {
    category: 'writing',
    weight: 1,
    words: 'write draft article artikel story chapter kapitel newsletter tone headline paragraph entwurf',
    beginnings: 'rewrit schreib translat übersetz formulier',
  },
  {
    category: 'social-media',
    weight: 2,
    words: 'instagram tiktok twitter',
    beginnings: 'hashtag tweet',
    parts: /social media|linkedin post|content calendar/g,
  },
  {
    category: 'social-media',
    weight: 1,
    words: 'post posts posten linkedin facebook youtube reel reels caption viral engagement',
    beginnings: 'follower influencer',
  },
  {
    category: 'business-workflows',
    weight: 2,
    words: 'crm erp payroll',
    beginnings: 'invoic rechnung bookkeep buchhalt spreadsheet lohnabrechn',
    parts: /purchase order|expense report|sales pipeline/g,
  },
  {
    category: 'business-workflows',
    weight: 1,
    words: 'excel csv tax vat steuer leads revenue umsatz quote angebot contract vertrag',
    beginnings: 'customer kunde supplier lieferant workflow accounting receipt beleg',
  },
  {
    category: 'personal-assistant',
    weight: 2,
    parts: /remind me|erinnere mich|my (?:calendar|inbox)|book a (?:table|flight|hotel)|shopping list|einkaufsliste/g,
  },
  {
    category: 'personal-assistant',
    weight: 1,
    words: 'calendar kalender meeting flight flug hotel inbox birthday geburtstag dentist zahnarzt trip reise',
    beginnings: 'appointment termin remind erinner reschedul reservation reservier',
  },
  {
    category: 'manager-planner',
    weight: 2,
    words: 'roadmap okr okrs projektplan',
    beginnings: 'delegat delegier',
    parts: /project plan|break (?:it|this) down|who should/g,
  },
  {
    category: 'manager-planner',
    weight: 1,
    words: 'plan team hire goals ziele assign deadline deadlines sprint',
    beginnings: 'milestone meilenstein priorit prioris strateg coordinat koordin planning planung',
  },
];
