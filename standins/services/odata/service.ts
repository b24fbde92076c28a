/*
 * Answers GET-style queries over the data sets: the path names the set, and the query options
 * filter, sort, page and select, in that order. The rows are then written in the shape of the
 * version asked for. A faulty query surfaces as a QueryError from any of these steps and becomes a
 * 400 in one place.
 */
import type { ServerResponse } from 'node:http';
import { parseVerbatimJson } from '../../../main/support/exact-json.ts';
import { sendJson } from '../../../main/support/loopback-server.ts';
import { DATA_SETS, type DataSet, type Row, type Value } from './data.ts';
import { compare, knownField, parseFilter, QueryError, type Version } from './filter.ts';
import { metadataDocument } from './metadata.ts';

/** The service's own limit, whatever a client asks for. */
const MAX_ROWS = 100;
/**
 * The option for the count is missing here because its name depends on the version.
 */
const OPTIONS = ['$filter', '$orderby', '$select', '$skip', '$skiptoken', '$top'];

/**
 * An absent option gives undefined, while an empty, negative or fractional one is refused.
 */
function wholeNumber(query: URLSearchParams, name: string): number | undefined {
  const text = query.get(name);
  if (text !== null && !/^\d+$/.test(text)) throw new QueryError(`${name} must be a whole number.`);
  return text === null ? undefined : Number(text);
}

function matchingRows(dataSet: DataSet, query: URLSearchParams, version: Version): Row[] {
  const filter = query.get('$filter');
  const rows = filter === null ? dataSet.rows : dataSet.rows.filter(parseFilter(filter, dataSet, version));
  const order = (query.get('$orderby')?.split(',') ?? []).map((term) => {
    const [name = '', direction] = term.trim().split(' ');
    return { field: knownField(dataSet, name), sign: direction === 'desc' ? -1 : 1 };
  });
  // Sorts a copy, since the rows may be the shared data set itself. The first field that differs
  // decides, and full ties keep the order of the data.
  return rows.toSorted(
    (left, right) =>
      order.map(({ field, sign }) => sign * compare(left[field], right[field])).find(Boolean) ?? 0,
  );
}

/**
 * JSON.stringify throws on a bigint, so neither version lets one through. Version 2 writes 2
 * January 2026 as /Date(1767312000000)/.
 */
function written(value: Value | undefined, version: Version): unknown {
  if (typeof value === 'bigint') return version === 2 ? String(value) : parseVerbatimJson(String(value));
  return value instanceof Date && version === 2 ? `/Date(${value.getTime()})/` : value;
}

function page(dataSet: DataSet, url: URL, version: Version): unknown {
  const query = url.searchParams;
  const countOption = version === 2 ? '$inlinecount' : '$count';
  const unknown = [...query.keys()].find((name) => name !== countOption && !OPTIONS.includes(name));
  if (unknown !== undefined) throw new QueryError(`The query option ${unknown} is not supported.`);

  const matching = matchingRows(dataSet, query, version);
  // The token counts from the start of all matching rows and therefore replaces $skip, which the
  // next link still carries.
  const start = wholeNumber(query, '$skiptoken') ?? wholeNumber(query, '$skip') ?? 0;
  const top = wholeNumber(query, '$top');
  const wanted = matching.slice(start).slice(0, top);
  const selected = query.get('$select')?.split(',') ?? Object.keys(dataSet.fields);
  const fields = selected.map((name) => knownField(dataSet, name.trim()));
  const rows = wanted.slice(0, MAX_ROWS).map((row) => ({
    ...(version === 2 && { __metadata: { type: `Sales.${dataSet.type}` } }),
    ...Object.fromEntries(fields.map((name) => [name, written(row[name], version)])),
  }));

  // A copy of the request's address, so filter, order and selection hold for the following pages
  // too.
  const next = new URL(url);
  next.searchParams.set('$skiptoken', String(start + MAX_ROWS));
  // With $top=250 the links ask for 150 and then 50. A negative rest is never sent, because a $top
  // of 100 or less yields no link.
  if (top !== undefined) next.searchParams.set('$top', String(top - MAX_ROWS));
  // Exactly 100 remaining rows need no link. All 1234 orders take 13 pages, the last with 34 rows.
  const link = wanted.length > MAX_ROWS ? next.href : undefined;
  // Counts the matches before paging, so it stays the same from page to page.
  const count = query.has(countOption) ? matching.length : undefined;
  return version === 2
    ? { d: { results: rows, __count: count?.toString(), __next: link } }
    : { '@odata.count': count, value: rows, '@odata.nextLink': link };
}

/** A small sales system, read-only, in the formats of OData 2 and OData 4. */
export function answerOData(response: ServerResponse, url: URL, version: Version): void {
  const refuse = (status: number, value: string) =>
    sendJson(response, status, {
      error: { code: String(status), message: version === 2 ? { lang: 'en', value } : value },
    });
  // Only the length of the prefix matters, which is the same for /v2/ and /v4/.
  const name = decodeURIComponent(url.pathname.slice('/v0/'.length));
  const dataSet = DATA_SETS.get(name);
  try {
    // The page is complete before anything is sent, so a QueryError can still set the status.
    if (name === '$metadata')
      response.writeHead(200, { 'content-type': 'application/xml' }).end(metadataDocument(version));
    else if (dataSet) sendJson(response, 200, page(dataSet, url, version));
    else refuse(404, `There is no resource '${name}'.`);
  } catch (error) {
    if (!(error instanceof QueryError)) throw error;
    refuse(400, error.message);
  }
}
