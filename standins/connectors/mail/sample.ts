/*
 * Supplies the labels and the mail that a mailbox is filled with when it is first opened. samples
 * writes each mail with its age in hours and the fields that differ from the usual, and sampleMail
 * splits that into a letter and its filing, with times counted back from now. Mailbox adds the
 * mails in list order, so a message has to stand before the one that answers it.
 */
import { colleague, COLLEAGUES, CONTACTS, isSamePerson, type Person } from '../people.ts';
import type { Filing, Letter } from './message.ts';
import { cupPicture, pdfFile, textFile } from './sample-files.ts';

const HOUR_MS = 3_600_000;

/**
 * The order decides the ids, since ensureLabel counts upwards: Suppliers becomes Label_1. Samples
 * refer to labels by name, so a name changed here has to be changed there too.
 */
export const SAMPLE_LABELS = [
  ['Suppliers', '#0E6B78'],
  ['Cafés', '#3D7A2C'],
  ['Wholesale', '#A85A14'],
] as const;

/**
 * A letter and its filing in one flat object. The recipients and the filing can be left out and
 * are filled in by sampleMail, while hoursAgo takes the place of the absolute time.
 */
type Sample = Omit<Letter, 'to'> &
  Partial<Pick<Letter, 'to'> & Omit<Filing, 'at'>> & { readonly hoursAgo: number };

/**
 * The texts go in as HTML without escaping, which lets an entry contain an image or a line break.
 * "Hello" and "Hana" give <p>Hello</p><p>Hana</p>.
 */
const paragraphs = (...texts: string[]) => texts.map((text) => `<p>${text}</p>`).join('');

/** What a sample member finds in a new mailbox, oldest first. Anybody else starts with an empty one. */
export function sampleMail(me: Person, now: number): { letter: Letter; filing: Filing }[] {
  // Compares by identity, so me has to be the very object in COLLEAGUES. A copy with the same name
  // and address counts as a stranger.
  if (!COLLEAGUES.includes(me)) return [];
  // What is left after the filing fields are taken out is the letter, and its own recipients
  // override the default of me. Without places a mail from me is filed as sent and any other in
  // the inbox, again by identity. The time is rounded to whole milliseconds: 2.4 hours are
  // 8,640,000 ms, so with now at 11:20 the mail is from 08:56.
  return samples(me).map(({ hoursAgo, places, labels = [], unread = false, starred = false, ...letter }) => ({
    letter: { to: [me], ...letter },
    filing: {
      places: places ?? [letter.from === me ? 'sent' : 'inbox'],
      labels,
      unread,
      starred,
      at: Math.round(now - hoursAgo * HOUR_MS),
    },
  }));
}

function samples(me: Person): Sample[] {
  const first = me.name?.split(' ')[0];
  // Another colleague than the member: Priya gets Mara, and everybody else gets Priya. Otherwise
  // Priya would be copied in on her own offer.
  const buyer = colleague(isSamePerson(me, colleague('priya')) ? 'mara' : 'priya');
  // The same swap for the sender of the cupping mail. If Henrik got it from himself, it would be
  // filed as sent and not in the inbox.
  const roaster = colleague(isSamePerson(me, colleague('henrik')) ? 'elif' : 'henrik');
  // Runs from the oldest to the newest, 290 hours down to 0.3. The draft has to name its place,
  // because a mail from me would otherwise count as sent. The last entry answers the offer from 52
  // hours ago through its fixed internet id, so the two share a thread in each member's mailbox. A
  // new entry belongs where its age puts it.
  return [
    {
      hoursAgo: 290,
      from: CONTACTS.samuel,
      subject: 'Receipt for the roaster’s service',
      text: `Hello ${first},\n\nthe invoice is paid and booked. Nothing more to do.\n\nSamuel`,
      places: ['archive'],
    },
    {
      hoursAgo: 170,
      from: { name: 'Prize office', address: 'winner@prizes.example' },
      subject: 'You have won an espresso machine',
      html: paragraphs('Send us your card number today to claim it.'),
      places: ['spam'],
    },
    {
      hoursAgo: 101,
      from: CONTACTS.samuel,
      subject: 'Last month’s numbers',
      text: `Hello ${first},\n\ncafés are up four per cent, wholesale is flat. The figures are attached.\n\nSamuel`,
      files: [
        textFile('numbers.csv', 'text/csv', 'Line,Revenue,Change', 'Cafés,184200,+4%', 'Wholesale,96100,0%'),
      ],
      starred: true,
    },
    {
      hoursAgo: 97,
      from: CONTACTS.guild,
      subject: 'Your seat at the coffee fair',
      html: `<table width="100%" cellpadding="16" style="background-color:#f4efe4"><tr><td>
        <h2 style="color:#0e4f58">Hall 4, stand 18</h2>
        <p>Doors open at nine. Bring your badge and <a href="https://roasters-guild.example/fair">see the programme</a>.</p>
        <img src="https://roasters-guild.example/hall.png" alt="The hall" width="320" height="120"></td></tr></table>`,
    },
    {
      hoursAgo: 52,
      from: me,
      to: [CONTACTS.lucia],
      cc: [buyer],
      subject: 'Offer for the Huila lot, 40 bags',
      internetId: '<huila-1@northfold.example>',
      html: paragraphs(
        'Hello Lucía,',
        'could you quote 40 bags of the new Huila lot, free on board?',
        `${first}`,
      ),
    },
    {
      hoursAgo: 30,
      from: CONTACTS.mona,
      subject: 'Re: samples',
      text: 'The samples left Bogotá this morning. They should be with you in four days.',
      labels: ['Suppliers'],
    },
    {
      hoursAgo: 28,
      from: CONTACTS.hana,
      subject: 'Photos of the new cups',
      html: paragraphs(
        'Forty pictures, the best ten have a star. This one is my favourite:',
        '<img src="cid:cup.png@sato-studio.example" alt="The new cup from above">',
        'Hana',
      ),
      files: [cupPicture('cup.png')],
    },
    {
      hoursAgo: 26,
      from: CONTACTS.altura,
      subject: 'This month’s price list',
      html: paragraphs('Please find our list attached. All prices are per kilo, free on board.'),
      files: [
        textFile(
          'prices.csv',
          'text/csv',
          'Lot,Process,Euro per kg',
          'A-12,Washed,6.40',
          'A-19,Natural,7.10',
        ),
      ],
      labels: ['Suppliers'],
    },
    {
      hoursAgo: 24,
      from: me,
      to: [CONTACTS.altura],
      subject: 'Samples of A-19',
      html: paragraphs('Could you send us 500 g of lot A-19 before we decide?'),
      places: ['drafts'],
    },
    {
      hoursAgo: 5,
      from: roaster,
      subject: 'Cupping at eleven?',
      text: `The Huila samples are roasted and resting. Come by the roastery, ${first}, and bring a spoon.`,
    },
    {
      hoursAgo: 2.4,
      from: CONTACTS.ingrid,
      subject: 'Lease, clause 7',
      html: paragraphs(
        'I have marked the sentence about the terrace. If you agree, we can sign this week.',
        'Ingrid',
      ),
      files: [
        pdfFile('Lease Lindholm.pdf', 'Lease, Lindholm Street 8', 'Clause 7: the terrace is open until ten.'),
      ],
      labels: ['Cafés'],
    },
    {
      hoursAgo: 1.9,
      from: CONTACTS.port,
      subject: 'Ship delayed by two days',
      text: 'The vessel now arrives on Thursday morning. Your container is on deck and will be unloaded first.',
    },
    {
      hoursAgo: 0.7,
      from: CONTACTS.brightwater,
      subject: 'Allergen sheet for the winter menu',
      html: paragraphs('Could you send the sheet before Friday? Our menus go to print on Monday.'),
      labels: ['Wholesale'],
      unread: true,
    },
    {
      hoursAgo: 0.3,
      from: CONTACTS.lucia,
      to: [me, buyer],
      subject: 'Re: Offer for the Huila lot, 40 bags',
      inReplyTo: '<huila-1@northfold.example>',
      html: paragraphs(
        `Dear ${first},`,
        'as promised our best price for lot 26-118: €6.84 a kilo, free on board Cartagena, for 40 bags of 70 kilos. The price holds until Friday.',
        'The certificates are attached. We can load in ten days.',
        'Warm regards,<br>Lucía<br><img src="https://sierraverde.example/logo.png" alt="Sierra Verde">',
      ),
      files: [
        pdfFile(
          'Offer 26-118.pdf',
          'Offer for lot 26-118',
          '40 bags of 70 kg at EUR 6.84 a kilo, FOB Cartagena',
        ),
        pdfFile('Certificates.pdf', 'Certificate of origin: Huila, Colombia', 'Organic certificate CO-2291'),
      ],
      labels: ['Suppliers'],
      unread: true,
    },
  ];
}
