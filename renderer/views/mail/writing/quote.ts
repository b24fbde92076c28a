import type { MailMessage } from '../../../../main/contracts/mail/mail-records.ts';
import { buildMail } from '../html.ts';

const lettersOf = (text: string) => text.replace(/[^\p{L}\p{N}]+/gu, '');

function pageOf(html: string): HTMLElement {
  const page = document.createElement('div');
  page.append(buildMail(html));
  return page;
}

/**
 * A saved answer ends with the original, which is quoted anew when the answer is sent. Only a tail that holds nothing
 * else is cut off: below a line, as Outlook sets it, or as a quotation.
 */
export function withoutQuote(html: string, source: MailMessage): string {
  const page = pageOf(html);
  const original = lettersOf(source.html === null ? source.text : pageOf(source.html).textContent);
  const tail = document.createRange();
  const quote = [...page.querySelectorAll('blockquote, hr')].findLast((element) => {
    const isLine = element.localName === 'hr';
    const header = isLine ? element.nextElementSibling : element.previousElementSibling;
    if (!header?.textContent.toLowerCase().includes(source.from.address.toLowerCase())) return false;
    tail.setStartBefore(isLine ? element : header);
    tail.setEndAfter(page.lastChild!);
    return lettersOf(tail.toString()) === lettersOf(header.textContent) + original;
  });
  if (!quote) return html;
  tail.deleteContents();
  while (page.lastChild?.nodeName === 'BR' || page.lastChild?.textContent === '') page.lastChild.remove();
  return page.innerHTML;
}
