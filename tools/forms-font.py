"""
Makes the Arabic font of printed forms: python3 tools/forms-font.py (needs fonttools and brotli).

A PDF stores glyphs. Where one glyph stands for several letters, programs that read the text from right to left give
these letters in the wrong order: "رشكة" for "شركة". So each letter gets a glyph of its own. Lam with alef keeps its form:
the lam takes the whole drawing and half of its width, the alef a dot that lies within the drawing, because some programs
pass over empty glyphs. All other ligatures are left out.
"""

from copy import deepcopy
from pathlib import Path

from fontTools.otlLib import builder
from fontTools.pens.pointInsidePen import PointInsidePen
from fontTools.pens.ttGlyphPen import TTGlyphPen
from fontTools.ttLib import TTFont
from fontTools.ttLib.tables import otTables
from fontTools.ttLib.tables._g_l_y_f import Glyph, GlyphComponent

SOURCE = Path('node_modules/@fontsource/ibm-plex-sans-arabic/files')
TARGET = Path('src/output/print/fonts')
LAMS = ('uniFEDF', 'uniFEE0')
ALEFS = ('uniFE8E', 'uniFE88', 'uniFE84', 'uniFE82')


def lookup(kind, subtable, flag):
    table = otTables.Lookup()
    table.LookupType, table.LookupFlag = kind, flag
    table.SubTable, table.SubTableCount = [subtable], 1
    return table


def coverage(*glyphs):
    table = otTables.Coverage()
    table.glyphs = list(glyphs)
    return table


def add_glyph(font, name, drawing, width, bearing):
    font.setGlyphOrder([*font.getGlyphOrder(), name])
    font['glyf'].glyphs[name] = drawing
    font['glyf'].setGlyphOrder(font.getGlyphOrder())
    font['hmtx'][name] = (width, bearing)
    font['GDEF'].table.GlyphClassDef.classDefs[name] = 2
    return name


def dot_within(font, ligature, right):
    """A dot that the left half of the drawing covers."""
    glyphs = font.getGlyphSet()
    shape = font['glyf'][ligature]
    for y in range(shape.yMin, shape.yMax, 10):
        for x in range(max(0, shape.xMin), right, 10):
            corners = [(x, y), (x, y + 8), (x + 8, y + 8), (x + 8, y)]
            inside = [PointInsidePen(glyphs, corner) for corner in corners]
            for pen in inside:
                glyphs[ligature].draw(pen)
            if all(pen.getResult() for pen in inside):
                pen = TTGlyphPen(None)
                pen.moveTo(corners[0])
                for corner in corners[1:]:
                    pen.lineTo(corner)
                pen.closePath()
                return pen.glyph(), x
    raise ValueError(ligature)


def divide(font, ligature):
    """Adds the two glyphs. The alef stands on the left, and the drawing reaches from the lam over its place."""
    width, bearing = font['hmtx'][ligature]
    half = width // 2
    part = GlyphComponent()
    part.glyphName, part.x, part.y, part.flags = ligature, -half, 0, 0x0002
    drawing = Glyph()
    drawing.numberOfContours, drawing.components = -1, [part]
    lam = add_glyph(font, f'{ligature}.lam', drawing, width - half, bearing - half)
    drawing.recalcBounds(font['glyf'])
    dot, left = dot_within(font, ligature, half)
    return lam, add_glyph(font, f'{ligature}.alef', dot, half, left), half


def divide_marks(font, ligature, lam, alef, half):
    """The marks of the ligature's letters go to the two glyphs."""
    for table in font['GPOS'].table.LookupList.Lookup:
        for marks in [getattr(subtable, 'ExtSubTable', subtable) for subtable in table.SubTable]:
            if marks.LookupType != 5 or ligature not in marks.LigatureCoverage.glyphs:
                continue
            letters = marks.LigatureArray.LigatureAttach[marks.LigatureCoverage.glyphs.index(ligature)].ComponentRecord
            for glyph, component, shift in ((lam, letters[0], half), (alef, letters[1], 0)):
                own = deepcopy(component)
                for anchor in filter(None, own.LigatureAnchor):
                    anchor.XCoordinate -= shift
                attach = otTables.LigatureAttach()
                attach.ComponentRecord, attach.ComponentCount = [own], 1
                marks.LigatureCoverage.glyphs.append(glyph)
                marks.LigatureArray.LigatureAttach.append(attach)
                marks.LigatureArray.LigatureCount += 1


def make(weight):
    font = TTFont(SOURCE / f'ibm-plex-sans-arabic-arabic-{weight}-normal.woff2')
    gsub = font['GSUB'].table
    [at] = next(record.Feature.LookupListIndex for record in gsub.FeatureList.FeatureRecord if record.FeatureTag == 'rlig')
    required = gsub.LookupList.Lookup[at]
    [ligatures] = [getattr(subtable, 'ExtSubTable', subtable).ligatures for subtable in required.SubTable]
    rules = []
    for lam in LAMS:
        for ligature in ligatures[lam]:
            if ligature.Component[0] not in ALEFS:
                continue
            lam_glyph, alef_glyph, half = divide(font, ligature.LigGlyph)
            divide_marks(font, ligature.LigGlyph, lam_glyph, alef_glyph, half)
            steps = ((lam, lam_glyph), (ligature.Component[0], alef_glyph))
            for letter, glyph in steps:
                gsub.LookupList.Lookup.append(lookup(1, builder.buildSingleSubstSubtable({letter: glyph}), required.LookupFlag))
            rule = otTables.ChainContextSubst()
            rule.Format = 3
            rule.BacktrackCoverage, rule.BacktrackGlyphCount = [], 0
            rule.LookAheadCoverage, rule.LookAheadGlyphCount = [], 0
            rule.InputCoverage, rule.InputGlyphCount = [coverage(letter) for letter, _ in steps], 2
            rule.SubstLookupRecord = []
            for place in range(2):
                record = otTables.SubstLookupRecord()
                record.SequenceIndex, record.LookupListIndex = place, len(gsub.LookupList.Lookup) - 2 + place
                rule.SubstLookupRecord.append(record)
            rule.SubstCount = 2
            rules.append(rule)
    chained = lookup(6, rules[0], required.LookupFlag)
    chained.SubTable, chained.SubTableCount = rules, len(rules)
    gsub.LookupList.Lookup[at] = chained
    gsub.LookupList.LookupCount = len(gsub.LookupList.Lookup)
    # The licence asks for another name.
    for record in font['name'].names:
        if record.nameID in (1, 3, 4, 6, 16):
            record.string = record.toUnicode().replace('IBM Plex Sans Arabic', 'Forms Arabic').replace('IBMPlexSansArabic', 'FormsArabic')
    font['post'].formatType = 3.0  # without the names of the glyphs
    font.flavor = 'woff'
    font.save(TARGET / f'forms-arabic-{weight}.woff')


for weight in (400, 600):
    make(weight)
