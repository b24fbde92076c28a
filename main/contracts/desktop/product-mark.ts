// The product's mark, a sun over a hill, in a square of 24.

export const MARK_SUN = 'M0 0H24V9.6C19.6 7.9 15.8 8.6 12.4 10.9S5 14.7 0 13.1Z';
export const MARK_HILL = 'M0 15.9C5.4 17.4 10.4 15.9 13.9 13.5S20.4 10.9 24 12.4V24H0Z';

export const MARK = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" width="64" height="64" aria-hidden="true">
<clipPath id="disc"><circle cx="12" cy="12" r="11"/></clipPath><g clip-path="url(#disc)">
<path d="M0 0H24V24H0Z" fill="#fbf8f5"/>
<path d="${MARK_SUN}" fill="#eea23a"/>
<path d="${MARK_HILL}" fill="#084f5b"/></g></svg>`;
