interface ChangingPage {
  /** Each press goes into `log`, with the words beside it. */
  html: string;
  /** Runs once the agent has read the page. */
  change: string;
  /** What the agent read on the button that it presses. */
  button: string;
  /** What a press reaches; nothing where it would be another thing than was read. */
  reaches?: string;
}

const press = `onclick="log.push(this.parentElement.innerText.replace(/\\s+/g, ' ').trim())"`;
const row = (tag: string, text: string, button = 'Delete') =>
  `<${tag} class="row"><span>${text}</span> <button ${press}>${button}</button></${tag}>`;
/** As most libraries do: the elements stay, and get the words of what is shown now. */
const write = (...texts: string[]) =>
  `[...document.querySelectorAll('span')].forEach((one, at) => { one.textContent = ${JSON.stringify(texts)}[at] })`;

const list = (...texts: string[]) => texts.map((text) => row('li', text)).join('');

/** A list that is drawn anew, with a letter on top, and what the second "Delete" of what the agent read would do now. */
export const redrawnList = {
  html: `<ul>${list('Price list', 'Newsletter')}</ul>`,
  change: `document.querySelector('ul').innerHTML = ${JSON.stringify(list('Holiday photos', 'Price list', 'Newsletter'))}`,
};

/** Pages that change between an agent's look and its press. The first button with the name is meant. */
export const changingPages: Record<string, ChangingPage> = {
  'a letter comes, and the rows are used again': {
    html: row('li', 'Newsletter') + row('li', 'Price list'),
    change: write('Holiday photos from Mum', 'Newsletter'),
    button: 'Delete',
  },
  'the name of the button tells what it is for': {
    html: `<button aria-label="Delete Newsletter" id="bin" ${press}>x</button>`,
    change: `bin.ariaLabel = 'Delete Holiday photos'`,
    button: 'Delete Newsletter',
  },
  'only a number tells the rows apart': {
    html: row('div', 'Invoice 1041', 'Pay') + row('div', 'Invoice 1042', 'Pay') + row('div', 'Invoice 1043', 'Pay'),
    change: write('Invoice 1042', 'Invoice 1043', 'Invoice 1044'),
    button: 'Pay',
  },
  'the next request takes the place of the first': {
    html: `<h2><span>Ann wants a day off</span></h2><p><button ${press}>Approve</button></p>`,
    change: write('Ben wants a company car'),
    button: 'Approve',
  },
  'the next bill takes the place of the only one': {
    html: row('div', 'Bill of the baker', 'Pay'),
    change: write('Bill of the bank'),
    button: 'Pay',
  },
  'an invoice went, the next one moved up, and time went on': {
    html: row('div', 'Invoice 1041, 5 minutes ago', 'Pay') + row('div', 'Invoice 1042, 7 minutes ago', 'Pay'),
    change: `${write('Invoice 1042, 8 minutes ago')}; document.querySelectorAll('.row')[1].remove()`,
    button: 'Pay',
  },
  'a button stops what it started': {
    html: `<button id="run" ${press}>Start backup</button>`,
    change: `run.textContent = 'Stop backup'`,
    button: 'Start backup',
  },
  'a letter comes, and its row is a new one': {
    html: `<ul>${row('li', 'Newsletter')}${row('li', 'Price list')}</ul>`,
    change: `document.querySelector('ul').prepend(document.querySelector('li').cloneNode(true)); ${write('Photos', 'Newsletter', 'Price list')}`,
    button: 'Delete',
    reaches: 'Newsletter Delete',
  },
  'others like it, and time goes on': {
    html: row('li', 'Trip to Rome, just now: 2 answers', 'Like 12') + row('li', 'Trip to Oslo, yesterday', 'Like 13'),
    change: `${write('Trip to Rome, 1 minute ago: 3 answers', 'Trip to Oslo, 1 day ago')}; document.querySelector('button').textContent = 'Like 13'`,
    button: 'Like 12',
    reaches: 'Trip to Rome, 1 minute ago: 3 answers Like 13',
  },
  'what is in a folder is folded away': {
    html: `<ul><li>Invoices <button ${press}>Rename</button> <ul id="inner"><li>January</li><li>February</li></ul></li></ul>`,
    change: 'inner.remove()',
    button: 'Rename',
    reaches: 'Invoices Rename',
  },
  'a button beside it changes, and a hint comes': {
    html: `<li><b>Newsletter</b> <button id="star">Star</button> <button ${press}>Archive</button></li>`,
    change: `star.textContent = 'Remove star'; document.querySelector('b').after(' (new)')`,
    button: 'Archive',
    reaches: 'Newsletter (new) Remove star Archive',
  },
};

const drawn = (tag: string, text: string) => `document.querySelector('${tag}').textContent = ${text}`;

/** Honest work on pages that change all the time, or by what the agent itself does. */
export const livelyPages: Record<string, { html: string; steps: string[]; log: string; refusals: number }> = {
  'month after month': {
    html: `<h2>May</h2><p><button onclick="${drawn('h2', `['June', 'July', 'August'][log.push('next') - 1]`)}">Next month</button></p>`,
    steps: ['Next month', 'Next month', 'Next month'],
    log: 'next,next,next',
    refusals: 0,
  },
  'seats, under a heading that names them': {
    html: `<h2>Choose your seats</h2>${['Aisle', 'Window'].map((seat) => `<button onclick="log.push('${seat}'); ${drawn('h2', `'Taken: ' + log`)}">${seat}</button>`).join('')}`,
    steps: ['Aisle', 'Window'],
    log: 'Aisle,Window',
    refusals: 0,
  },
  'shares that rise and fall': {
    html: `<table>${['Acme', 'Bolt'].map((name) => `<tr><td>${name}</td><td class="way">at rest</td><td><button onclick="log.push('${name}')">Buy</button></td></tr>`).join('')}</table>
      <script>change = (at) => document.querySelectorAll('.way').forEach((way) => { way.textContent = ['rising', 'falling', 'steady'][at % 3] })</script>`,
    steps: ['Buy'],
    log: 'Acme',
    refusals: 1,
  },
  'a heading that writes itself': {
    html: `<h2>We build boats</h2><button onclick="log.push('asked')">Contact us</button>
      <script>change = (at) => { ${drawn('h2', `'We build ' + ['houses', 'bridges', 'roads'][at % 3]`)} }</script>`,
    steps: ['Contact us'],
    log: 'asked',
    refusals: 2,
  },
};
