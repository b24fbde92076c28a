/*
 * Builds a tiny PowerPoint file in memory from XML strings. A reader gets from the root
 * relationships to the presentation and from there to the slide.
 */
import { zip } from '../text/testing/packages.ts';

const SCHEMAS = 'http://schemas.openxmlformats.org';
const NAMESPACES = `xmlns:p="${SCHEMAS}/presentationml/2006/main" xmlns:a="${SCHEMAS}/drawingml/2006/main" xmlns:r="${SCHEMAS}/officeDocument/2006/relationships"`;

/**
 * Each relationships part holds a single entry, always with the id r1, which is what the
 * presentation's slide list refers to.
 */
const related = (type: string, target: string) =>
  `<Relationships xmlns="${SCHEMAS}/package/2006/relationships"><Relationship Id="r1" Type="${SCHEMAS}/officeDocument/2006/relationships/${type}" Target="${target}"/></Relationships>`;
/**
 * The placeholder and the runs go in unescaped, so both must be XML already.
 */
const shape = (id: number, placeholder: string, runs: string) =>
  `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="Shape ${id}"/><p:cNvSpPr/><p:nvPr>${placeholder}</p:nvPr></p:nvSpPr><p:txBody><a:bodyPr/><a:p>${runs}</a:p></p:txBody></p:sp>`;

/** One slide with the title "Results", and "North grew by 12% in May" in two runs. */
export function smallDeck(): Buffer {
  const title = shape(2, '<p:ph type="title"/>', '<a:r><a:rPr sz="4000"/><a:t>Results</a:t></a:r>');
  // The run border splits the number 12, so a search for "12%" within single runs finds nothing.
  // The shape also sits inside a group, not directly in the slide's tree.
  const body = shape(
    3,
    '',
    '<a:r><a:t>North grew by 1</a:t></a:r><a:r><a:rPr i="1"/><a:t>2% in May</a:t></a:r>',
  );
  return zip({
    '[Content_Types].xml': `<Types xmlns="${SCHEMAS}/package/2006/content-types"/>`,
    '_rels/.rels': related('officeDocument', 'ppt/presentation.xml'),
    'ppt/presentation.xml': `<p:presentation ${NAMESPACES}><p:sldIdLst><p:sldId id="256" r:id="r1"/></p:sldIdLst></p:presentation>`,
    'ppt/_rels/presentation.xml.rels': related('slide', 'slides/slide1.xml'),
    'ppt/slides/slide1.xml': `<p:sld ${NAMESPACES}><p:cSld><p:spTree>${title}<p:grpSp>${body}</p:grpSp></p:spTree></p:cSld></p:sld>`,
  });
}
