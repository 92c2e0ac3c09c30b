#pragma once

namespace dulm {

/// What scripts see of a page. It asks `page(what, node, …)` for everything; nodes are numbers there.
inline constexpr const char* pageModelScript = R"js(
(function (window, page) {
  'use strict';
  var known = {};
  function wrap(id) {
    if (id === null) return null;
    return known[id] || (known[id] = page('isText', id) ? new Text(id) : new Element(id));
  }
  function list(ids) { return ids ? ids.split(',').map(function (id) { return wrap(Number(id)); }) : []; }
  function idOf(node) { return node ? node._id : null; }
  function getters(object, all) {
    Object.keys(all).forEach(function (name) {
      Object.defineProperty(object, name, {get: all[name], set: function () {}, configurable: true, enumerable: true});
    });
  }
  function property(object, name, get, set) { Object.defineProperty(object, name, {get: get, set: set, configurable: true, enumerable: true}); }
  function methods(object, all) { Object.keys(all).forEach(function (name) { object[name] = all[name]; }); }
  function changing(result) { if (!result) throw new Error('The page can\'t be changed like that.'); }

  function Node() {}
  Node.ELEMENT_NODE = 1; Node.TEXT_NODE = 3;
  getters(Node.prototype, {
    parentNode: function () { return wrap(page('parent', this._id)); },
    parentElement: function () { return this.parentNode; },
    childNodes: function () { return list(page('children', this._id)); },
    firstChild: function () { return this.childNodes[0] || null; },
    lastChild: function () { return this.childNodes.slice(-1)[0] || null; },
    nextSibling: function () { return wrap(page('sibling', this._id, 1)); },
    previousSibling: function () { return wrap(page('sibling', this._id, -1)); },
    ownerDocument: function () { return document; }
  });
  property(Node.prototype, 'textContent', function () { return page('text', this._id); }, function (text) { page('setText', this._id, String(text)); });
  methods(Node.prototype, {
    hasChildNodes: function () { return this.childNodes.length > 0; },
    appendChild: function (node) { return this.insertBefore(node, null); },
    insertBefore: function (node, before) {
      var self = this;
      if (node._parts) {
        node._parts.splice(0).forEach(function (part) { self.insertBefore(part, before); });
      } else {
        changing(page('insert', this._id, idOf(node), idOf(before)));
      }
      return node;
    },
    removeChild: function (node) { changing(node.parentNode === this); page('remove', node._id); return node; },
    replaceChild: function (node, old) { this.insertBefore(node, old); return this.removeChild(old); },
    remove: function () { page('remove', this._id); },
    cloneNode: function (deep) { return wrap(page('clone', this._id, !!deep)); },
    normalize: function () { page('normalize', this._id); },
    contains: function (node) { for (; node; node = node.parentNode) if (node === this) return true; return false; }
  });

  function Text(id) { this._id = id; }
  Text.prototype = Object.create(Node.prototype);
  methods(Text.prototype, {
    nodeType: 3, nodeName: '#text',
    splitText: function (at) {
      var all = this.data, rest = document.createTextNode(all.slice(at));
      this.data = all.slice(0, at);
      if (this.parentNode) this.parentNode.insertBefore(rest, this.nextSibling);
      return rest;
    }
  });
  ['data', 'nodeValue'].forEach(function (name) {
    property(Text.prototype, name, function () { return this.textContent; }, function (text) { this.textContent = text; });
  });
  getters(Text.prototype, {length: function () { return this.data.length; }});

  function styleOf(element) {
    function read() {
      var all = {};
      (element.getAttribute('style') || '').split(';').forEach(function (one) {
        var colon = one.indexOf(':');
        if (colon > 0) all[one.slice(0, colon).trim()] = one.slice(colon + 1).trim();
      });
      return all;
    }
    function write(all) {
      element.setAttribute('style', Object.keys(all).map(function (name) { return name + ': ' + all[name]; }).join('; '));
    }
    function cssName(name) { return name === 'cssFloat' ? 'float' : name.replace(/[A-Z]/g, function (letter) { return '-' + letter.toLowerCase(); }); }
    var calls = {
      getPropertyValue: function (name) { return read()[name] || ''; },
      setProperty: function (name, value) { var all = read(); if (value) all[name] = value; else delete all[name]; write(all); },
      removeProperty: function (name) { calls.setProperty(name, ''); }
    };
    return new Proxy({}, {
      get: function (target, name) {
        if (calls.hasOwnProperty(name)) return calls[name];
        return name === 'cssText' ? element.getAttribute('style') || '' : calls.getPropertyValue(cssName(String(name)));
      },
      set: function (target, name, value) {
        if (name === 'cssText') element.setAttribute('style', value); else calls.setProperty(cssName(String(name)), value === null ? '' : String(value));
        return true;
      }
    });
  }
  function rectFrom(numbers) {
    var n = numbers.split(',').map(Number);
    return {left: n[0], top: n[1], width: n[2], height: n[3], right: n[0] + n[2], bottom: n[1] + n[3], x: n[0], y: n[1]};
  }

  var searching = {
    querySelectorAll: function (selector) { return list(page('select', this._id, String(selector))); },
    querySelector: function (selector) { return this.querySelectorAll(selector)[0] || null; },
    getElementsByTagName: function (name) { return this.querySelectorAll(String(name)); },
    getElementsByClassName: function (name) { return this.querySelectorAll('.' + String(name).trim().split(/\s+/).join('.')); }
  };

  function Element(id) { this._id = id; }
  Element.prototype = Object.create(Node.prototype);
  Element.prototype.nodeType = 1;
  methods(Element.prototype, searching);
  getters(Element.prototype, {
    tagName: function () { return page('tag', this._id); },
    nodeName: function () { return this.tagName; },
    children: function () { return this.childNodes.filter(function (node) { return node.nodeType === 1; }); },
    offsetLeft: function () { return this.getBoundingClientRect().left + window.pageXOffset; },
    offsetTop: function () { return this.getBoundingClientRect().top + window.pageYOffset; },
    offsetWidth: function () { return this.getBoundingClientRect().width; },
    offsetHeight: function () { return this.getBoundingClientRect().height; },
    offsetParent: function () { return this === document.body ? null : document.body; },
    style: function () { return this._style || (this._style = styleOf(this)); }
  });
  methods(Element.prototype, {
    getAttribute: function (name) { return page('attribute', this._id, String(name).toLowerCase()); },
    hasAttribute: function (name) { return this.getAttribute(name) !== null; },
    setAttribute: function (name, value) { changing(page('setAttribute', this._id, String(name).toLowerCase(), String(value))); },
    removeAttribute: function (name) { page('setAttribute', this._id, String(name).toLowerCase(), null); },
    getBoundingClientRect: function () { return rectFrom(page('place', this._id)); },
    getClientRects: function () { return page('places', this._id).split(';').filter(Boolean).map(rectFrom); },
    scrollIntoView: function () { window.scrollTo(window.pageXOffset, this.offsetTop); },
    click: function () { page('press', this._id); },
    submit: function () { page('press', this._id); },
    focus: function () {},
    blur: function () {}
  });
  property(Element.prototype, 'innerHTML', function () { return page('html', this._id); }, function (html) { page('setHTML', this._id, String(html)); });
  property(Element.prototype, 'value', function () { return page('value', this._id); }, function (value) { page('setValue', this._id, String(value)); });
  property(Element.prototype, 'checked', function () { return page('isChosen', this._id); }, function (is) { page('choose', this._id, !!is); });
  [['id', 'id'], ['className', 'class'], ['name', 'name'], ['type', 'type'], ['content', 'content'], ['title', 'title'], ['alt', 'alt']].forEach(function (pair) {
    property(Element.prototype, pair[0], function () { return this.getAttribute(pair[1]) || ''; }, function (value) { this.setAttribute(pair[1], value); });
  });
  ['src', 'href', 'action'].forEach(function (name) {
    property(Element.prototype, name, function () { return page('link', this._id, name); }, function (value) { this.setAttribute(name, value); });
  });

  var document = {nodeType: 9, nodeName: '#document', readyState: 'complete', _id: null};
  methods(document, searching);
  methods(document, {
    getElementById: function (id) { return wrap(page('byId', null, String(id))); },
    createElement: function (tag) { return wrap(page('createElement', null, String(tag).toLowerCase())); },
    createTextNode: function (text) { return wrap(page('createText', null, String(text))); },
    createDocumentFragment: function () {
      return {nodeType: 11, _parts: [], appendChild: function (node) { this._parts.push(node); return node; }};
    },
    elementFromPoint: function (x, y) { return wrap(page('at', null, Number(x), Number(y))); }
  });
  getters(document, {
    documentElement: function () { return wrap(page('root', null)); },
    head: function () { return wrap(page('head', null)); },
    body: function () { return wrap(page('body', null)); },
    URL: function () { return page('url', null); }
  });
  property(document, 'title', function () { return page('title', null); }, function (title) { page('setTitle', null, String(title)); });

  var location = {toString: function () { return this.href; }};
  getters(location, {href: function () { return page('url', null); }});
  document.location = location;

  window.window = window;
  window.document = document;
  window.location = location;
  window.Node = Node;
  window.devicePixelRatio = 1;
  window.scrollTo = function (x, y) { page('scrollTo', null, Number(x), Number(y)); };
  window.getComputedStyle = function (element) { return element.style; };
  getters(window, {
    innerWidth: function () { return page('visible', null, 'width'); },
    innerHeight: function () { return page('visible', null, 'height'); },
    pageXOffset: function () { return page('visible', null, 'x'); },
    pageYOffset: function () { return page('visible', null, 'y'); },
    webkit: function () {
      var handlers = {};
      page('handlers', null).split(',').filter(Boolean).forEach(function (name) {
        handlers[name] = {postMessage: function (body) { page('send', null, name, JSON.stringify([body === undefined ? null : body])); }};
      });
      return {messageHandlers: handlers};
    }
  });

  var evaluate = eval;
  window.dulmEvaluate = function (script) {
    var result = evaluate(script);
    return result === undefined || typeof result === 'function' ? null : JSON.stringify([result && result._id !== undefined ? String(result) : result]);
  };
  window.dulmEvaluateAsText = function (script) {
    var result = evaluate(script);
    return result === undefined || result === null ? '' : String(result);
  };
})(this, dulmPage);
)js";

}  // namespace dulm
