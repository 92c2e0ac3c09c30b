// Finds a text in the page, marks all its places, and goes from one to the next. Answers are JSON; a place is the offset at which the
// page shows it.
window.findInPage = (function () {
  'use strict';
  var plainMark = 'background-color: #fff176; color: #000000', currentMark = 'background-color: #ff9632; color: #000000';
  var mostMatches = 1000;
  var withinLine = /^(A|ABBR|B|BDI|BDO|BIG|CITE|CODE|DEL|DFN|EM|FONT|I|INS|KBD|LABEL|MARK|Q|S|SAMP|SMALL|SPAN|STRIKE|STRONG|SUB|SUP|TIME|TT|U|VAR)$/;
  var withoutText = ['SCRIPT', 'STYLE', 'TITLE', 'TEMPLATE', 'TEXTAREA', 'SELECT', 'BUTTON', 'IFRAME', 'OBJECT'];

  var pageWidth = 0, pageHeight = 0;
  var matches = [], current = 0;  // a match is a list of marks: it may begin in one element and end in another

  function patternFor(word, matchCase) {
    var escaped = word.replace(/[\\^$.*+?()[\]{}|\/-]/g, '\\$&').replace(/\s+/g, '\\s+');
    return new RegExp(escaped, matchCase ? 'g' : 'gi');
  }

  function isShown(node) { return node.parentNode.getBoundingClientRect().width > 0; }

  // Looks at what a reader sees as one line of thought at a time. Going through nodes takes far longer than looking at their text, so most
  // of a long page is left out by that.
  function search(pattern) {
    var found = [], nodes = [], longText = 5000;  // which isn't looked at on each level

    function endParagraph() {
      var text = '', at = 0, place;
      var parts = nodes.map(function (node) {
        var part = {node: node, start: text.length};
        text += node.data;
        part.end = text.length;
        return part;
      });
      nodes = [];
      pattern.lastIndex = 0;
      while (found.length < mostMatches && (place = pattern.exec(text))) {
        while (parts[at].end <= place.index) ++at;
        if (isShown(parts[at].node)) {
          found.push({start: place.index, end: place.index + place[0].length, parts: parts});
        } else {
          pattern.lastIndex = parts[at].end;
        }
      }
    }

    // A phrase may go on after a script or a button, whose text isn't part of it.
    function mayHold(element) {
      var text = element.textContent, html;
      pattern.lastIndex = 0;
      if (text.length > longText || pattern.test(text)) return true;
      html = element.innerHTML;
      return withoutText.some(function (tag) { return html.indexOf('<' + tag.toLowerCase()) >= 0; });
    }

    function lookInto(element) {
      element.childNodes.some(function (node) {
        if (node.nodeType === 3) {
          nodes.push(node);
        } else if (withinLine.test(node.tagName)) {
          lookInto(node);
        } else if (withoutText.indexOf(node.tagName) < 0) {
          endParagraph();
          if (!mayHold(node)) return false;
          lookInto(node);
          endParagraph();
        }
        return found.length === mostMatches;
      });
    }

    lookInto(document.body);
    endParagraph();
    return found;
  }

  function mark(node, from, to) {
    if (to < node.length) node.splitText(to);
    var text = from > 0 ? node.splitText(from) : node, element = document.createElement('span');
    element.setAttribute('style', plainMark);
    text.parentNode.insertBefore(element, text);
    element.appendChild(text);
    return element;
  }

  // From the end, so that the places before stay where they are.
  function markAll(places) {
    return places.reverse().map(function (place) {
      var marks = [];
      place.parts.slice().reverse().forEach(function (part) {
        var start = Math.max(place.start, part.start), end = Math.min(place.end, part.end);
        if (start < end) marks.unshift(mark(part.node, start - part.start, end - part.start));
      });
      return marks;
    }).reverse();
  }

  function paint(match, style) { match.forEach(function (element) { element.setAttribute('style', style); }); }

  function select(index) {
    paint(matches[current], plainMark);
    current = (index + matches.length) % matches.length;
    paint(matches[current], currentMark);
    var place = matches[current][0].getBoundingClientRect();
    var width = pageWidth || document.documentElement.offsetWidth, height = pageHeight || document.documentElement.offsetHeight;
    function offset(start, end, seenFrom, room, all) {
      if (start >= 0 && end <= room) return seenFrom;
      return Math.max(0, Math.min(start + seenFrom - room / 3, all - room));
    }
    return [offset(place.left, place.right, window.pageXOffset, window.innerWidth, width),
            offset(place.top, place.bottom, window.pageYOffset, window.innerHeight, height)];
  }

  function step(by) { return matches.length ? JSON.stringify(select(current + by)) : ''; }

  function resize(width, height) {
    pageWidth = width;
    pageHeight = height;
  }

  function clearHighlight() {
    matches.forEach(function (match) {
      match.forEach(function (element) {
        var parent = element.parentNode;
        if (!parent) return;
        while (element.firstChild) parent.insertBefore(element.firstChild, element);
        parent.removeChild(element);
        parent.normalize();
      });
    });
    matches = [];
    current = 0;
  }

  return {
    init: resize,
    fixZoom: resize,
    highlightWord: function (word, matchCase) {
      clearHighlight();
      if (!word) return JSON.stringify([0]);
      matches = markAll(search(patternFor(word, matchCase)));
      return JSON.stringify(matches.length ? [matches.length, select(0)] : [0]);
    },
    goNext: function () { return step(1); },
    goPrev: function () { return step(-1); },
    clearHighlight: clearHighlight,
    disable: function () {
      clearHighlight();
      window.findInPage = null;
    }
  };
})();
